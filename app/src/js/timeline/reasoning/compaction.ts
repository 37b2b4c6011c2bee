/** The row that shows a provider summarising its history to make room. At most one of a chat runs. */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, CompactionItem, ContextWindowUsage, TimelineItem } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { runningLabel } from '../../ui/running-label.ts';
import { createSpinner } from '../activity/row-element.ts';
import { COMPACTION_ACTIVE_TEXT, COMPACTION_DONE_TEXT } from '../list/constants.ts';
import { appendLive, findTagged, messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { addToTimeline } from '../list/timeline-writer.ts';
import { itemsOfRunningTurn, type Timeline } from '../turns/turns.ts';

const ACTIVE_DETAIL = 'Summarizing the active thread before continuing.';
const DONE_DETAIL = 'Conversation history is ready for the next turn.';

const COMPLETED = {
  text: COMPACTION_DONE_TEXT,
  progressPercent: 100,
  progressLabel: 'Done',
  detail: DONE_DETAIL,
};
const UNFINISHED = {
  text: 'Compaction did not finish',
  progressPercent: null,
  progressLabel: '',
  detail: 'The conversation history is unchanged.',
};

const isOpen = (item: TimelineItem): item is CompactionItem => item.type === 'compaction' && !item.finalized;

/** A compaction that is still open in an earlier turn was cut off there, so only the running turn counts. */
export function findRunningCompaction(timeline: Timeline): CompactionItem | undefined {
  return itemsOfRunningTurn(timeline).findLast(isOpen);
}

function findRunning(chat: Chat | null): CompactionItem | undefined {
  return findRunningCompaction(chat?.timeline ?? []);
}

/** Settles compactions that a crash or the closing of the window has cut off. Whether there was any. */
export function settleCutOffCompactions(timeline: Timeline): boolean {
  const cutOff = timeline.filter(isOpen);
  for (const item of cutOff) Object.assign(item, UNFINISHED, { finalized: true });
  return cutOff.length > 0;
}

export function beginCompaction(hub: Hub, chatId: string): void {
  const chat = hub.store.getChatById(chatId);
  // Nothing would end one that is reported after the end of its turn.
  if (!chat || !hub.store.isChatProcessing(chatId) || findRunning(chat)) return;
  const item = addToTimeline(
    hub,
    {
      type: 'compaction',
      text: COMPACTION_ACTIVE_TEXT,
      detail: ACTIVE_DETAIL,
      progressPercent: null,
      progressLabel: '',
      finalized: false,
    },
    chat,
  );
  if (item?.type === 'compaction' && isOnScreen(hub, chatId)) appendLive(hub, createCompactionElement(item));
}

export function updateCompactionProgress(
  hub: Hub,
  chatId: string,
  usage: ContextWindowUsage | null,
): boolean {
  const item = findRunning(hub.store.getChatById(chatId));
  const progress = buildCompactionProgressFromUsage(usage);
  if (!item || !progress) return false;
  Object.assign(item, progress, { detail: progress.detail || item.detail });
  saveChangedChat(hub, chatId, () => redraw(item));
  return true;
}

export function finalizeCompaction(hub: Hub, chatId: string, completed = true): boolean {
  const item = findRunning(hub.store.getChatById(chatId));
  if (!item) return false;
  Object.assign(item, completed ? COMPLETED : UNFINISHED, { finalized: true });
  saveChangedChat(hub, chatId, () => redraw(item));
  return true;
}

function redraw(item: CompactionItem): void {
  const list = messageList();
  if (list) findTagged(list, 'data-compaction-id', item.id)?.replaceWith(createCompactionElement(item));
}

type Progress = Pick<CompactionItem, 'progressPercent' | 'progressLabel' | 'detail'>;

export function buildCompactionProgressFromUsage(usage: ContextWindowUsage | null): Progress | null {
  if (!usage) return null;
  const percent = clampPercent(readUsedPercentage(usage));
  return {
    progressPercent: percent,
    progressLabel: percent === null ? '' : `${Math.round(percent)}% context`,
    detail: describeUsage(usage),
  };
}

/** Older readings hold the percentage itself. */
function readUsedPercentage(usage: ContextWindowUsage & { usedPercentage?: unknown }): unknown {
  if (usage.usedPercentage !== undefined) return usage.usedPercentage;
  return usage.maxTokens ? (usage.usedTokens / usage.maxTokens) * 100 : null;
}

function describeUsage({ usedTokens, maxTokens, totalProcessedTokens }: ContextWindowUsage): string {
  const used = formatCompactTokens(usedTokens);
  const max = formatCompactTokens(maxTokens);
  const processed = formatCompactTokens(totalProcessedTokens);
  if (!used) return '';
  const context = `Context before compaction: ${used}${max && `/${max}`} tokens.`;
  return processed && processed !== used ? `${context} Total processed: ${processed}.` : context;
}

/** Null when there is none. */
export function clampPercent(value: unknown): number | null {
  if (value === null || value === undefined || value === '') return null;
  const percent = Number(value);
  return Number.isFinite(percent) ? Math.min(100, Math.max(0, percent)) : null;
}

/** 999, 1.5K, 12K, 2.5M; empty when there is no number. */
export function formatCompactTokens(value: unknown): string {
  if (value === null || value === undefined || value === '') return '';
  const tokens = Number(value);
  if (!Number.isFinite(tokens) || tokens < 0) return '';
  if (tokens < 1000) return String(Math.round(tokens));
  const [unit, suffix] = tokens < 1_000_000 ? [1000, 'K'] : [1_000_000, 'M'];
  const amount = tokens / unit;
  return amount.toFixed(amount < 10 ? 1 : 0) + suffix;
}

/** A compaction that is open without running was cut off. */
export function createCompactionElement(stored: CompactionItem, isRunning = !stored.finalized): HTMLElement {
  const item = stored.finalized || isRunning ? stored : { ...stored, ...UNFINISHED };
  const isUnfinished = item.text === UNFINISHED.text;
  const percent = isRunning ? clampPercent(item.progressPercent) : 100;
  const known = percent === null ? 'Working' : `${Math.round(percent)}% context`;
  const title = item.text || (isRunning ? COMPACTION_ACTIVE_TEXT : COMPACTION_DONE_TEXT);
  return el(
    'div',
    {
      class: `message assistant message-status message-compaction ${isRunning ? 'status-active' : 'status-done'}`,
      dataset: { compactionId: item.id, timelineItemId: item.id },
    },
    createProgressContent({
      title,
      state: isRunning ? item.progressLabel || known : isUnfinished ? '' : 'Done',
      bar: isUnfinished ? null : createProgressBar('Conversation compaction progress', percent),
      detail: item.detail || (isRunning ? ACTIVE_DETAIL : DONE_DETAIL),
      isRunning,
    }),
  );
}

interface LongStep {
  title: string;
  /** How far the step is, in a word. */
  state: string;
  bar: HTMLElement | null;
  detail: string;
  isRunning: boolean;
}

export function createProgressContent({ title, state, bar, detail, isRunning }: LongStep): HTMLElement {
  return el(
    'div',
    { class: 'message-content compaction-content' },
    el(
      'div',
      { class: 'compaction-row' },
      isRunning && createSpinner(),
      el('span', { class: 'status-text compaction-title' }, runningLabel(title)),
      el('span', { class: 'compaction-percent' }, state),
    ),
    bar,
    el('div', { class: 'compaction-detail' }, detail),
  );
}

export function createProgressBar(label: string, percent: number | null): HTMLElement {
  return el(
    'div',
    {
      class: `compaction-progress-bar progress${percent === null ? ' is-indeterminate' : ''}`,
      attrs: {
        role: 'progressbar',
        'aria-label': label,
        'aria-valuemin': 0,
        'aria-valuemax': 100,
        'aria-valuenow': percent === null ? null : Math.round(percent),
      },
    },
    el('i', { class: 'compaction-progress-fill', style: percent === null ? {} : { width: `${percent}%` } }),
  );
}
