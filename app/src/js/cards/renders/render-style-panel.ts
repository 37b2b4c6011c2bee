/** The settings section "Blender renders". Each of its controls saves at once. */
import { byId, setShown } from '../../ui/dom.ts';
import {
  loadRenderStyle,
  normalizeRenderStyle,
  presetRenderStyle,
  RENDER_STYLE_TOGGLES,
  type RenderStyle,
  renderStyleOverrides,
  saveRenderStyle,
} from './render-style-settings.ts';

const DROPDOWNS = ['preset', 'lighting'] as const;

const selectOf = (name: (typeof DROPDOWNS)[number]) => byId(`render-style-${name}-select`, HTMLSelectElement);

const switchOf = (effect: (typeof RENDER_STYLE_TOGGLES)[number]) =>
  byId(`render-style-${effect}-checkbox`, HTMLInputElement);

export interface RenderStylePanelOptions {
  onChange(saved: RenderStyle): void;
  /** Builds a dropdown's menu anew from its select. */
  syncDropdown(controlId: string): void;
}

export class RenderStyleSettingsPanel {
  private isBound = false;

  constructor(private readonly options: RenderStylePanelOptions) {}

  /**
   * May be called each time the section is shown: the values are read from storage anew, while
   * bind attaches its listeners just once.
   */
  open(): void {
    this.render(loadRenderStyle());
    this.bind();
  }

  /**
   * Setting `value` or `checked` from code fires no change event, so drawing a saved style can't
   * start another commit.
   */
  private render(value: RenderStyle): void {
    selectOf('preset').value = value.style;
    selectOf('lighting').value = value.lighting;
    for (const effect of RENDER_STYLE_TOGGLES) switchOf(effect).checked = value[effect];
    this.syncLabels(value);
  }

  private read(): RenderStyle {
    return normalizeRenderStyle({
      style: selectOf('preset').value,
      lighting: selectOf('lighting').value,
      ...Object.fromEntries(RENDER_STYLE_TOGGLES.map((effect) => [effect, switchOf(effect).checked])),
    });
  }

  /**
   * The note appears as soon as one toggle or the lighting departs from the chosen style.
   */
  private syncLabels(value: RenderStyle): void {
    const isPreset = Object.keys(renderStyleOverrides(value)).length === 0;
    setShown('render-style-customized-note', !isPreset);
    for (const name of DROPDOWNS) {
      byId(`render-style-${name}-label`).textContent = selectOf(name).selectedOptions[0]?.text ?? '';
      this.options.syncDropdown(`render-style-${name}-control`);
    }
  }

  /**
   * Draws and reports what saveRenderStyle returned, not what was passed in, so controls, storage
   * and listener agree on the normalized style.
   */
  private commit(value: RenderStyle): void {
    const saved = saveRenderStyle(value);
    this.render(saved);
    this.options.onChange(saved);
  }

  private bind(): void {
    if (this.isBound) return;
    this.isBound = true;
    // Choosing a style drops the changed lighting and toggles. The reset button does the same for
    // the style already selected.
    const takePreset = () => this.commit(presetRenderStyle(selectOf('preset').value));
    selectOf('preset').addEventListener('change', takePreset);
    byId('render-style-reset-button').addEventListener('click', () => {
      takePreset();
      // The button has gone with its row, and would take the focus with it.
      switchOf('gloss').focus();
    });
    // The style's own select is left out: committing through read would carry the old toggles over
    // into the new style.
    for (const control of [selectOf('lighting'), ...RENDER_STYLE_TOGGLES.map(switchOf)]) {
      control.addEventListener('change', () => this.commit(this.read()));
    }
  }
}
