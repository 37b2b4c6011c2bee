/** Every menu but the model picker: one row for each option of its select. */
import type { Hub } from '../../core/hub.ts';
import type { SafeMarkup } from '../../core/markup.ts';
import { closestToTarget } from '../../ui/dom.ts';
import { replaceChanged } from '../../ui/replace-changed.ts';
import {
  getComposerReasoningNote,
  getQuorvexCreditPriorityCostMetaHtml,
  getReasoningCostMetaHtml,
} from './cost-marks.ts';
import {
  createComposerDropdownGroupLabel,
  createComposerDropdownItem,
  createComposerDropdownNote,
} from './dropdown-item.ts';
import { type Dropdown, type DropdownConfig, listedOptions } from './dropdown-table.ts';

/**
 * Only the reasoning and credit-priority menus have marks; for other types the rows get undefined.
 */
function marksOf(hub: Hub, { type }: DropdownConfig, value: string): SafeMarkup | undefined {
  if (type === 'reasoning') return getReasoningCostMetaHtml(hub, value);
  return type === 'credit-priority' ? getQuorvexCreditPriorityCostMetaHtml(value) : undefined;
}

/**
 * An empty string stands for no note, and renderPlainMenu then leaves the element out.
 */
function noteOf(hub: Hub, { type }: DropdownConfig): string {
  if (type === 'reasoning') return getComposerReasoningNote(hub);
  return type === 'credit-priority' ? 'Standard route is selected automatically.' : '';
}

export function renderPlainMenu(hub: Hub, { config, menu, select }: Dropdown): void {
  const note = noteOf(hub, config);
  const rows = listedOptions(select).map(({ value, text: label, disabled }) =>
    createComposerDropdownItem({
      value,
      label,
      disabled,
      selected: value === select.value,
      metaHtml: marksOf(hub, config, value),
    }),
  );
  // The whole content is handed over in display order, with label and note present only if they
  // have text, so a later render also drops a note that no longer applies.
  replaceChanged(menu, [
    ...(config.groupLabel ? [createComposerDropdownGroupLabel(config.groupLabel)] : []),
    ...rows,
    ...(note ? [createComposerDropdownNote(note)] : []),
  ]);
}

/**
 * Disabled entries are left out, so the arrow keys step over them.
 */
export function getComposerDropdownEnabledItems(within: HTMLElement): HTMLElement[] {
  return [...within.querySelectorAll<HTMLElement>('.composer-dropdown-entry:not(.is-disabled)')];
}

/** The item one step from the current one, around both ends; without a current one, the first or the last. */
export function stepFrom<Item>(items: readonly Item[], current: Item | null, step: 1 | -1): Item | undefined {
  const index = current ? items.indexOf(current) : -1;
  // Also covers a current item that is not in the list, such as one that has just been disabled.
  // On an empty list the result is undefined.
  if (index < 0) return items.at(step > 0 ? 0 : -1);
  // The remainder handles the upper end and at() the lower. With three items, stepping on from
  // index 2 gives 3 % 3 = 0, the first; stepping back from index 0 gives -1 % 3 = -1, which at()
  // reads as the last.
  return items.at((index + step) % items.length);
}

/** Where a key leads in a list, if anywhere. */
export function entryForKey(key: string, entries: readonly HTMLElement[], current: HTMLElement | null) {
  // Arrows wrap around, whereas Home and End go to the ends wherever the focus is. Any other key,
  // or an empty list, gives undefined.
  if (key === 'ArrowDown') return stepFrom(entries, current, 1);
  if (key === 'ArrowUp') return stepFrom(entries, current, -1);
  if (key === 'Home') return entries[0];
  return key === 'End' ? entries.at(-1) : undefined;
}

export function handlePlainMenuKeydown(event: KeyboardEvent, menu: HTMLElement): void {
  const next = entryForKey(
    event.key,
    getComposerDropdownEnabledItems(menu),
    closestToTarget(event, 'button'),
  );
  // Keys that lead nowhere keep their default, so Enter and Space still press the focused button.
  if (!next) return;
  event.preventDefault();
  next.focus();
}
