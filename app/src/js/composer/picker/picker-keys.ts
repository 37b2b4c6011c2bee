/**
 * The picker by keyboard. Tab is taken by its tabs, so the arrows lead to everything else: Up from the search field to
 * the route, Left or Right from the empty field to the slider, Right from a row to its star. Page Up and Page Down go
 * through all controls in turn.
 */

import { closestToTarget } from '../../ui/dom.ts';
import { isComposing } from '../../ui/keys.ts';
import { entryForKey, stepFrom } from './plain-menu.ts';

export const KEYS_DESCRIPTION =
  'Tab changes the list. Down goes to the models and from there Right to a star. Up goes to the route, Left or Right to the effort.';

const SEARCH = '.composer-model-picker-search-input';
const SLIDER = '.composer-effort-slider';
const STAR = '.composer-model-star';
const ROW = '.composer-dropdown-submenu .composer-dropdown-item:not(.is-disabled)';
const CONTROLS = [
  '.composer-segmented-option[aria-checked="true"]',
  '.composer-dropdown-provider-action',
  SEARCH,
  '.composer-model-picker-setup-button',
  '.composer-effort-icon-button:enabled',
  SLIDER,
].join();

function shown(picker: HTMLElement, selector: string): HTMLElement[] {
  return [...picker.querySelectorAll<HTMLElement>(selector)].filter((element) => element.checkVisibility());
}

/** The next control above or below; the rows count as part of the search field. */
function neighbour(picker: HTMLElement, event: KeyboardEvent, step: 1 | -1): HTMLElement | undefined {
  return stepFrom(
    shown(picker, CONTROLS),
    closestToTarget(event, CONTROLS) ?? picker.querySelector(SEARCH),
    step,
  );
}

function targetFromSearch(picker: HTMLElement, event: KeyboardEvent, text: string): HTMLElement | undefined {
  if (event.key === 'ArrowDown') return shown(picker, ROW)[0] ?? neighbour(picker, event, 1);
  if (event.key === 'ArrowUp') return neighbour(picker, event, -1);
  const isSideways = event.key === 'ArrowLeft' || event.key === 'ArrowRight';
  return isSideways && !text ? shown(picker, SLIDER)[0] : undefined;
}

function targetFromRow(picker: HTMLElement, key: string, row: HTMLElement): HTMLElement | undefined {
  const rows = shown(picker, ROW);
  if (key === 'ArrowRight') return shown(row, STAR)[0];
  if (key === 'ArrowLeft') return row;
  if (key === 'ArrowUp' && row === rows[0]) return shown(picker, SEARCH)[0];
  return entryForKey(key, rows, row);
}

function focusTarget(picker: HTMLElement, event: KeyboardEvent): HTMLElement | undefined {
  const { key, target } = event;
  if (key === 'PageDown' || key === 'PageUp') return neighbour(picker, event, key === 'PageDown' ? 1 : -1);
  if (target instanceof HTMLInputElement) return targetFromSearch(picker, event, target.value);
  const row = closestToTarget(event, ROW);
  if (row) return targetFromRow(picker, key, row);
  if (key === 'ArrowDown' || key === 'ArrowUp') return neighbour(picker, event, key === 'ArrowDown' ? 1 : -1);
  return undefined;
}

/** What a key presses, besides the buttons that press themselves. */
function clickTarget(picker: HTMLElement, event: KeyboardEvent): HTMLElement | null | undefined {
  if (event.key === 'Enter' && closestToTarget(event, SEARCH)) return shown(picker, ROW)[0];
  return event.key === 'Enter' || event.key === ' ' ? closestToTarget(event, STAR) : null;
}

export function handleComposerModelPickerKeydown(event: KeyboardEvent, picker: HTMLElement): void {
  const toClick = clickTarget(picker, event);
  const toFocus = focusTarget(picker, event);
  if (toClick || toFocus) event.preventDefault();
  toClick?.click();
  toFocus?.focus();
}

/** Ctrl or ⌘ with a digit picks the row that shows it, and means nothing else while the picker is open. */
export function handleComposerModelPickerShortcut(event: KeyboardEvent, picker: HTMLElement): void {
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
  if (!isShortcut || !/^[1-9]$/.test(event.key) || isComposing(event)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  shown(picker, ROW)[Number(event.key) - 1]?.click();
}
