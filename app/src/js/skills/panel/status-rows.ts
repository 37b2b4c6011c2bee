/** "Storage and sync": how full the library is, where it is kept, and what an older helper costs. */

import { counted } from '../../core/text.ts';
import { el } from '../../ui/dom.ts';
import { badge, button, rowLine, rowText } from '../../ui/settings-pieces.ts';
import { formatBytes, LIMITS } from '../format/limits.ts';
import type { SyncState } from '../library/site-sync.ts';
import type { InlineStatus, SkillsLibrary } from '../library/skills-library.ts';

/**
 * Compared with the rounded figure, so a library that is 89.5 percent full already gets the error
 * colour.
 */
const NEARLY_FULL_PERCENT = 90;

/**
 * The error state has no entry because its text needs the reason and a button, which syncRow
 * builds. The satisfies clause makes the compiler ask for an entry here when SyncState gains
 * another state.
 */
const SYNC_TEXTS = {
  idle: { text: 'Saved on this device.', label: 'Local' },
  syncing: { text: 'Syncing with your Quorvex account…', label: 'Syncing…' },
  synced: {
    text: 'Synced with your Quorvex account, so your skills follow you to every computer.',
    label: 'Synced',
  },
  offline: {
    text: 'Saved on this device. They sync to your Quorvex account when you are online with a valid API key.',
    label: 'Local',
  },
} as const satisfies Record<Exclude<SyncState, 'error'>, { text: string; label: string }>;

function row(title: Node | string, text: string, control: HTMLElement): HTMLElement {
  return el('div', { class: 'settings-row' }, rowText(title, rowLine(text)), control);
}

function storageRow({ userSkills, totalBytes }: SkillsLibrary): HTMLElement {
  // The cap matters when the skills add up to more than the limit: 120 percent would draw the bar
  // wider than its track and put aria-valuenow above aria-valuemax.
  const percent = Math.min(Math.round((totalBytes / LIMITS.totalMax) * 100), 100);
  const bar = el(
    'div',
    {
      class: `progress skill-storage ${percent >= NEARLY_FULL_PERCENT ? 'error' : 'balance'}`,
      attrs: {
        role: 'progressbar',
        'aria-label': 'Storage used',
        'aria-valuemin': 0,
        'aria-valuemax': 100,
        'aria-valuenow': percent,
      },
    },
    el('i', { style: { width: `${percent}%` } }),
  );
  const used = `${formatBytes(totalBytes)} of ${formatBytes(LIMITS.totalMax)}`;
  return row('Storage', `${userSkills.length} of ${LIMITS.maxSkills} skills · ${used}`, bar);
}

function syncRow(library: SkillsLibrary): HTMLElement {
  const { syncState, syncError } = library;
  // This test also narrows the type, without which SYNC_TEXTS could not be indexed by the state.
  if (syncState !== 'error') {
    const { text, label } = SYNC_TEXTS[syncState];
    return row('Sync', text, badge(label, syncState === 'synced' ? 'ok' : 'neutral'));
  }
  // The sentence below adds its own full stop, so one at the end of the message is cut: "Over the
  // limit." and "Over the limit" read the same. An empty message becomes "unknown error".
  const reason = syncError.replace(/\.$/, '') || 'unknown error';
  const retry = button('Retry', () => library.pullFromSite(), { control: 'retry' });
  const failed = row('Sync', `Saved on this device. Sync failed: ${reason}.`, retry);
  failed.classList.add('skill-sync-failed');
  return failed;
}

function inlineRow({ active, bytes, cap, dropped }: InlineStatus): HTMLElement {
  // The middle entry is false when nothing was dropped, and the filter below takes it out before
  // the join, so no stray word or double space is left.
  const sentences = [
    active
      ? `Your enabled skills are added to every message (${formatBytes(bytes)} of the ${formatBytes(cap)} limit).`
      : `This version of Quorvex adds enabled skills to every message, up to ${formatBytes(cap)} in total.`,
    dropped.length > 0 &&
      `${counted(dropped.length, 'skill does not fit and is', 'skills do not fit and are')} left out: ${dropped.join(', ')}.`,
    'Update Quorvex and the AI reads skills only when it needs them, which costs almost nothing.',
  ];
  const text = sentences.filter(Boolean).join(' ');
  if (dropped.length === 0) return row('Older Quorvex version', text, badge('Inline'));
  return row(
    el('span', { class: 'skill-warning' }, 'Some skills do not fit'),
    text,
    badge('Over the limit', 'error'),
  );
}

export function statusRows(library: SkillsLibrary): HTMLElement[] {
  // The inline status is asked for just when the helper cannot take skills itself; otherwise the
  // panel has two rows.
  const inline = library.helperHasSkills() ? [] : [inlineRow(library.inlineStatus())];
  return [storageRow(library), syncRow(library), ...inline];
}
