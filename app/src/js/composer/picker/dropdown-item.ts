/** The rows of every dropdown. They have no listeners: their menu reads what a click means from their data. */
import type { SafeMarkup } from '../../core/markup.ts';
import type { ProviderId } from '../../core/records.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { getProviderMarkSvg } from '../../ui/provider-marks.ts';

export interface RowDescriptor {
  value: string;
  label: string;
  selected: boolean;
  disabled: boolean;
  /** Pills and cost marks after the name. */
  metaHtml?: SafeMarkup;
}

export interface ModelRowDescriptor extends RowDescriptor {
  provider: ProviderId;
  /** Shown as the row's tooltip. */
  subText?: string;
  featured?: boolean;
  recommended: boolean;
  shortcutHint: string;
  starred: boolean;
  /** Muted text after the name. */
  detail?: string;
  /** Makes the row a starred preset; empty for one without an effort. */
  presetEffort?: string;
}

/**
 * Builds the part that all rows share. The value goes into the row's data, where the menu finds it
 * again on a click, and the caption lands inside the main block after the title line. The row is
 * kept out of the Tab order by its tabIndex.
 */
export function createComposerDropdownItem(
  { value, label, selected, disabled, metaHtml }: RowDescriptor,
  caption: HTMLElement | null = null,
): HTMLButtonElement {
  const row = el(
    'button',
    {
      class: 'composer-dropdown-entry composer-dropdown-item',
      type: 'button',
      tabIndex: -1,
      disabled,
      dataset: { value },
      attrs: { role: 'option', 'aria-selected': selected, 'aria-disabled': disabled || null },
    },
    el(
      'span',
      { class: 'composer-dropdown-item-main' },
      el(
        'span',
        { class: 'composer-dropdown-item-title' },
        el('span', { class: 'composer-dropdown-item-label' }, label),
        selected && icon('check', { size: 14, class: 'composer-dropdown-item-indicator' }),
        metaHtml && fromMarkup(metaHtml),
      ),
      caption,
    ),
  );
  row.classList.toggle('is-selected', selected);
  row.classList.toggle('is-disabled', disabled);
  return row;
}

/**
 * Takes the shared row and adds the model's extras around its main block. The order of the calls
 * is the order on screen: provider icon in front for presets, then detail or spacer, shortcut
 * hint, and the star at the end.
 */
export function createModelRow(model: ModelRowDescriptor): HTMLButtonElement {
  const { recommended, subText, presetEffort, shortcutHint, detail } = model;
  const caption = recommended ? el('span', { class: 'composer-model-row-recommended' }, 'Recommended') : null;
  const row = createComposerDropdownItem(model, caption);
  row.classList.add('composer-model-row');
  row.classList.toggle('is-recommended', recommended);
  // The comparison matters because featured may be undefined, and classList.toggle with an
  // undefined second argument flips the class, which would add it to this new row.
  row.classList.toggle('composer-dropdown-item-featured', model.featured === true);
  if (model.selected) row.setAttribute('aria-current', 'true');
  if (subText) row.dataset.composerTip = subText;
  // Tested against undefined and not for truth, since an empty string still marks a preset, namely
  // one without an effort.
  if (presetEffort !== undefined) {
    row.classList.add('composer-model-row-preset');
    row.dataset.presetEffort = presetEffort;
    // In a provider's list the open tab names the provider.
    row.prepend(createProviderIcon(model.provider));
  }
  // The span is added even without a detail, under the spacer class, so that each model row has an
  // element between its main block and what follows.
  row.append(
    el('span', { class: detail ? 'composer-model-row-detail' : 'composer-model-row-spacer' }, detail),
  );
  if (shortcutHint) {
    row.append(
      el('kbd', { class: 'composer-model-kbd', attrs: { 'aria-label': shortcutHint } }, shortcutHint),
    );
  }
  row.append(createStar(model));
  return row;
}

/**
 * The star sits inside the row's button, and HTML allows no button within a button, so it is a
 * span with a button's role. It carries its own model and effort in its data, which lets a click
 * on it be told from a click on the rest of the row.
 */
function createStar({ value, label, starred, presetEffort }: ModelRowDescriptor): HTMLElement {
  return el(
    'span',
    {
      class: starred ? 'composer-model-star is-starred' : 'composer-model-star',
      tabIndex: -1,
      dataset: { model: value, presetEffort },
      attrs: {
        role: 'button',
        'aria-pressed': starred,
        'aria-label': starred ? `Remove ${label} from starred` : `Star ${label} with its current effort`,
      },
    },
    icon('star', { size: 14, solid: starred }),
  );
}

export function createProviderIcon(provider: ProviderId): HTMLElement {
  return el(
    'span',
    {
      class: `composer-dropdown-item-icon composer-provider-mark-${provider}`,
      attrs: { 'aria-hidden': true },
    },
    fromMarkup(getProviderMarkSvg(provider)),
  );
}

export const createComposerDropdownGroupLabel = (text: string): HTMLElement =>
  el('div', { class: 'composer-dropdown-group-label menu-label' }, text);

export const createComposerDropdownNote = (text: string): HTMLElement =>
  el('div', { class: 'composer-dropdown-note' }, text);
