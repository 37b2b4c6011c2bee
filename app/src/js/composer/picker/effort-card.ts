/** The fader at the picker's foot. It lives as long as the picker, so that no redrawing ends a drag. */
import type { Hub } from '../../core/hub.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { isComposing } from '../../ui/keys.ts';
import { replaceChanged } from '../../ui/replace-changed.ts';
import {
  getComposerReasoningNote,
  getReasoningCostMetaHtml,
  isComposerReasoningLevelFree,
} from './cost-marks.ts';
import { claim } from './dropdown-table.ts';
import {
  commitComposerEffortIndex,
  type EffortState,
  getComposerEffortState,
  resetComposerEffort,
  toggleComposerEffortFast,
} from './effort.ts';

/**
 * The middle of the thumb can't reach the slider's edges: it travels from 14 px after the left one
 * to 14 px before the right one. onMove takes this width off the track for that reason.
 */
const THUMB_WIDTH_PX = 28;

/**
 * Returns the wanted stop without checking it: from the first stop, ArrowLeft gives -1. That
 * differs from null, which means that the key isn't the slider's. commitComposerEffortIndex finds
 * no option at such an index and leaves the level alone.
 */
function stopForKey(key: string, { index, levels }: EffortState): number | null {
  if (key === 'ArrowRight' || key === 'ArrowUp') return index + 1;
  if (key === 'ArrowLeft' || key === 'ArrowDown') return index - 1;
  if (key === 'Home') return 0;
  return key === 'End' ? levels.length - 1 : null;
}

export class EffortCard {
  /**
   * Set from the press until the release. It holds the pointer's id so that a second finger on the
   * slider neither moves the level nor ends the drag.
   */
  private _effortDrag: { pointerId: number } | null = null;

  private readonly fastButton = el('button', {
    class: 'icon-btn composer-effort-icon-button composer-effort-fast',
    type: 'button',
    attrs: { 'aria-label': 'Fast mode' },
    on: { click: () => toggleComposerEffortFast(this.hub) },
  });
  private readonly label = el('span', { class: 'composer-effort-label' });
  private readonly resetButton = el(
    'button',
    {
      class: 'icon-btn composer-effort-icon-button composer-effort-reset',
      type: 'button',
      dataset: { composerTip: 'Reset to defaults' },
      attrs: { 'aria-label': 'Reset effort and speed' },
      on: { click: () => this.reset() },
    },
    icon('rotate-ccw', { size: 14 }),
  );
  private readonly marks = el('span', { class: 'composer-effort-marks' });
  private readonly slider = el(
    'div',
    {
      class: 'composer-effort-slider',
      tabIndex: 0,
      attrs: { role: 'slider', 'aria-label': 'Reasoning effort', 'aria-valuemin': 0 },
      on: {
        pointerdown: (event) => this.onPress(event),
        pointermove: (event) => this.onMove(event),
        pointerup: (event) => this.onRelease(event),
        pointercancel: (event) => this.onRelease(event),
        keydown: (event) => this.onKey(event),
      },
    },
    el('span', { class: 'composer-effort-indicator' }),
    this.marks,
    el('span', { class: 'composer-effort-thumb' }),
  );
  private readonly zones = el(
    'div',
    { class: 'composer-effort-zones' },
    el('span', { class: 'composer-effort-zone is-free' }, 'Free'),
    el('span', { class: 'composer-effort-zone is-paid' }, 'Uses credits'),
  );
  private readonly note = el('div', { class: 'composer-effort-note' });

  /**
   * Stays last among the fields, because initializers run in order and this one puts the earlier
   * elements in place. The listeners read this.hub only when they fire, not while the fields are
   * being set up.
   */
  readonly element = el(
    'div',
    { class: 'composer-effort-card', dataset: { slot: 'effort-slider-card' } },
    el('div', { class: 'composer-effort-card-head' }, this.fastButton, this.label, this.resetButton),
    this.slider,
    this.zones,
    this.note,
  );

  constructor(
    private readonly hub: Hub,
    private readonly afterDrag: () => void,
  ) {}

  get isDragging(): boolean {
    return this._effortDrag !== null;
  }

  /**
   * Brings the existing elements up to date from the current state and replaces only small parts
   * inside them. The slider itself has to stay the same element, since it holds the pointer
   * capture during a drag.
   */
  renderComposerEffortCard(): void {
    const state = getComposerEffortState(this.hub);
    this.element.classList.toggle('hidden', !state);
    if (!state) return;
    this.showLevel(state);
    this.showStops(state);
    this.showFast(state);
    // A default level that isn't on offer has index -1 and counts as reached, since there is no
    // stop to go back to. The button then stays usable only while fast mode is on.
    const isDefault = state.defaultIndex < 0 || state.defaultIndex === state.index;
    this.resetButton.disabled = isDefault && !state.fast.enabled;
    this.note.textContent = getComposerReasoningNote(this.hub);
  }

  /**
   * Ends the drag without calling afterDrag; only a release or a cancelled pointer does that.
   * Calling it with no drag under way does nothing.
   */
  endDrag(): void {
    if (!this._effortDrag) return;
    this._effortDrag = null;
    this.element.classList.remove('is-pressed');
  }

  private showLevel({ levels, index }: EffortState): void {
    const { value = '', label = 'Effort' } = levels[index] ?? {};
    const last = levels.length - 1;
    this.element.dataset.stops = String(levels.length);
    // The division is sound because a state exists only when the select has more than one option,
    // so last is at least 1. The result runs from 0 at the first stop to 1 at the last.
    this.element.style.setProperty('--effort-p', String(index / last));
    this.element.classList.toggle('is-at-min', index === 0);
    replaceChanged(this.label, [
      el('span', { class: 'composer-effort-label-text' }, label),
      ...fromMarkup(getReasoningCostMetaHtml(this.hub, value)).childNodes,
    ]);
    this.slider.ariaValueMax = String(last);
    this.slider.ariaValueNow = String(index);
    this.slider.ariaValueText = label;
  }

  private showStops({ levels, index }: EffortState): void {
    const last = levels.length - 1;
    const lastFree = levels.findLastIndex(({ value }) => isComposerReasoningLevelFree(this.hub, value));
    // A split makes sense only with free levels on one side and paid ones on the other. With none
    // free, or with all of them free, the zones are hidden.
    const hasZone = lastFree >= 0 && lastFree < last;
    this.element.classList.toggle('has-free-zone', hasZone);
    this.element.classList.toggle('is-paid-level', hasZone && index > lastFree);
    // The split falls halfway between the last free stop and the next one. With four levels of
    // which two are free, lastFree is 1 and last is 3, so the split is 1.5 / 3 = 0.5.
    this.element.style.setProperty('--effort-free-split', String(hasZone ? (lastFree + 0.5) / last : 1));
    this.zones.classList.toggle('hidden', !hasZone);
    const marks = levels.map((_level, stop) => {
      const style = { left: `${(stop / last) * 100}%` };
      const mark = el('i', { class: 'composer-effort-mark', dataset: { index: stop }, style });
      mark.classList.toggle('is-filled', stop <= index);
      mark.classList.toggle('is-free', hasZone && stop <= lastFree);
      return mark;
    });
    replaceChanged(this.marks, marks);
  }

  private showFast({ fast: { supported, managed, enabled } }: EffortState): void {
    const button = this.fastButton;
    const cost = managed ? ` · ${this.hub.getQuorvexCreditsFastModeCostMultiplier()}× credits` : '';
    button.classList.toggle('hidden', !supported);
    button.classList.toggle('is-on', enabled);
    button.ariaPressed = String(enabled);
    button.dataset.composerTip = `Fast mode ${enabled ? 'on' : 'off'}${cost}`;
    replaceChanged(button, [icon('zap', { size: 14, solid: enabled })]);
  }

  private reset(): void {
    // The button is about to be disabled, and the focus would leave the picker.
    if (document.activeElement === this.resetButton) this.slider.focus();
    resetComposerEffort(this.hub);
  }

  private onPress(event: PointerEvent): void {
    if (event.button !== 0) return;
    claim(event);
    try {
      // This also keeps the slider's cursor wherever the pointer goes.
      this.slider.setPointerCapture(event.pointerId);
    } catch {
      // The pointer is gone already; the press itself still counts.
    }
    this._effortDrag = { pointerId: event.pointerId };
    this.element.classList.add('is-pressed');
    // Treats the press as a first move, so that a click on the track picks a level without any
    // dragging. The drag must be set before this, or onMove would ignore the event.
    this.onMove(event);
  }

  private onMove({ pointerId, clientX }: PointerEvent): void {
    if (this._effortDrag?.pointerId !== pointerId) return;
    const { left, width } = this.slider.getBoundingClientRect();
    // On a slider 228 px wide the thumb travels 200 px. A pointer 114 px from the left edge gives
    // (114 - 14) / 200 = 0.5, which is stop 2 of a last stop 4. The lower bound of 1 keeps a
    // slider narrower than its thumb from dividing by zero or less.
    const ratio = (clientX - left - THUMB_WIDTH_PX / 2) / Math.max(1, width - THUMB_WIDTH_PX);
    const last = this.marks.childElementCount - 1;
    // Positions beyond the ends are clamped to the first or last stop. This runs for each move,
    // but a change event goes out only when the level differs from the select's current one.
    commitComposerEffortIndex(Math.round(Math.min(1, Math.max(0, ratio)) * last));
  }

  private onRelease({ pointerId }: PointerEvent): void {
    if (this._effortDrag?.pointerId !== pointerId) return;
    this.endDrag();
    this.afterDrag();
  }

  private onKey(event: KeyboardEvent): void {
    const state = getComposerEffortState(this.hub);
    const stop = state && !isComposing(event) ? stopForKey(event.key, state) : null;
    if (stop === null) return;
    // Claimed even when the stop lies past an end, so that an arrow key at the last level doesn't
    // go on to scroll or to act elsewhere.
    claim(event);
    commitComposerEffortIndex(stop);
  }
}
