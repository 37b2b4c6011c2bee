/** The row of a chat whose turn waits until the runtime of the managed route is installed. */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { isRecord } from '../../core/outside-values.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { RUNTIME_SETUP_LABEL as LABEL } from '../list/constants.ts';
import { appendLive, findTagged, messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { addToTimeline } from '../list/timeline-writer.ts';
import { clampPercent, createProgressBar, createProgressContent } from '../reasoning/compaction.ts';
import { nextStatusId } from './status-ids.ts';

const SIZE_SEPARATOR = ' · ';
const BYTES_PER_MEGABYTE = 1024 * 1024;

/**
 * Being a Map, it finds nothing for a status such as 'constructor', which a plain object would
 * answer with an inherited member. The reader falls back to 'starting...' then.
 */
const PHASES: ReadonlyMap<unknown, string> = new Map([
  ['retrying', 'reconnecting...'],
  ['verifying', 'verifying...'],
  ['validating', 'verifying...'],
  ['installing', 'installing...'],
  ['complete', '100%'],
]);

/**
 * The caller has to keep the returned item: updates write into it, and clearing looks for this
 * very object in the timeline. Null means that no status item was added, and then nothing is
 * drawn.
 */
export function showManagedRuntimeSetupStatus(hub: Hub, chat: Chat): StatusItem | null {
  const item = addToTimeline(
    hub,
    {
      type: 'status',
      id: nextStatusId(),
      text: `${LABEL} ${formatManagedRuntimeSetupProgress(null)}`,
      finalized: false,
      isRuntimeSetup: true,
    },
    chat,
  );
  if (item?.type !== 'status') return null;
  if (isOnScreen(hub, chat.id)) appendLive(hub, createRuntimeSetupElement(item));
  return item;
}

/** The progress of an installation isn't worth a save of the chat. */
export function updateManagedRuntimeSetupTimeline(
  hub: Hub,
  chatId: string,
  item: StatusItem,
  report: unknown,
): void {
  const progress = formatManagedRuntimeSetupProgress(report);
  // The text is where the progress is kept. A row drawn later cuts the label off again and parses
  // the rest, so the label has to stay in front.
  item.text = `${LABEL} ${progress}`;
  const row = isOnScreen(hub, chatId) && findRow(item);
  if (row) decorateManagedRuntimeSetupStatus(row, progress);
}

export function clearManagedRuntimeSetupStatus(hub: Hub, chatId: string, item: StatusItem): void {
  const timeline = hub.store.getChatById(chatId)?.timeline;
  // Compares by identity, so a copy of the item isn't found. Without a chat or a timeline the
  // index is -1 as well, and a second call changes nothing.
  const index = timeline?.indexOf(item) ?? -1;
  if (index < 0) return;
  timeline?.splice(index, 1);
  saveChangedChat(hub, chatId, () => findRow(item)?.remove());
}

export function createRuntimeSetupElement(item: StatusItem): HTMLElement {
  return el(
    'div',
    {
      class: 'message assistant message-status message-compaction quorvex-runtime-setup status-active',
      dataset: { timelineStatusId: item.id },
    },
    createProgressContent({
      title: LABEL,
      isRunning: true,
      ...describe(item.text.slice(LABEL.length).trim()),
    }),
  );
}

function findRow(item: StatusItem): HTMLElement | null {
  const list = messageList();
  return list && findTagged(list, 'data-timeline-status-id', item.id);
}

function describe(progress: string) {
  const percent = parseManagedRuntimeSetupPercent(progress);
  // '38% · 12 of 30 MB' gives the size '12 of 30 MB' and the state '38%'. 'verifying...' has
  // neither size nor percent, so the text itself becomes the state and the bar gets null.
  const [, size] = progress.split(SIZE_SEPARATOR);
  return {
    state: percent === null ? progress || 'Working' : `${Math.round(percent)}%`,
    bar: createProgressBar('Quorvex runtime setup progress', percent),
    detail: size
      ? `Installing the local runtime used by Quorvex Credits (${size}). This only needs to happen once; an interrupted download resumes.`
      : 'Installing the local runtime used by Quorvex Credits. This only needs to happen once.',
  };
}

/** The spinner stays: a new one would begin its turn anew with each report. */
function decorateManagedRuntimeSetupStatus(row: HTMLElement, progress: string): void {
  const { state, bar, detail } = describe(progress);
  row.querySelector('.compaction-percent')?.replaceChildren(state);
  row.querySelector('.compaction-progress-bar')?.replaceWith(bar);
  row.querySelector('.compaction-detail')?.replaceChildren(detail);
}

/** The host and the helper report in forms of their own. */
export function formatManagedRuntimeSetupProgress(report: unknown): string {
  const { percent, downloadedBytes, totalBytes, status } = isRecord(report) ? report : {};
  // A finite number wins over the status; the phase is looked up only without one. The string '5'
  // doesn't count as a number.
  if (!isFiniteNumber(percent)) return PHASES.get(status) ?? 'starting...';
  // Clamped before rounding: 140 reads '100%', -1 reads '0%' and 37.6 reads '38%'.
  const done = `${Math.round(Math.min(100, Math.max(0, percent)))}%`;
  // The size is left out unless both counts are finite and the total is above zero.
  if (!isFiniteNumber(downloadedBytes) || !isFiniteNumber(totalBytes) || totalBytes <= 0) return done;
  const megabytes = (bytes: number) => Math.round(bytes / BYTES_PER_MEGABYTE);
  return `${done}${SIZE_SEPARATOR}${megabytes(downloadedBytes)} of ${megabytes(totalBytes)} MB`;
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

export function parseManagedRuntimeSetupPercent(progress: string): number | null {
  // Takes the first number that stands before a percent sign, so the megabytes behind it don't
  // matter. A phase such as 'installing...' has no match and ends as null.
  return clampPercent(/(\d+(?:\.\d+)?)\s*%/.exec(progress)?.[1]);
}
