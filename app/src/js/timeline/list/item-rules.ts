/** What the items of a timeline count as when it is drawn. */
import type { ReplyItem, StatusItem, ThinkingItem, TimelineItem } from '../../core/records.ts';
import { isVagueActivityStatusText } from '../activity/activity-kinds.ts';
import { getThinkingStatusHeadline } from '../reasoning/headline.ts';
import { isReplyItem, opensTurn, type Timeline } from '../turns/turns.ts';
import { PLAN_MODE_STATUS_TEXTS } from './constants.ts';

export function isPlanModeStatus(content: unknown): boolean {
  return typeof content === 'string' && PLAN_MODE_STATUS_TEXTS.has(content.trim());
}

/** An answer in words: it can carry its turn's footer and be copied. */
export function isFooterReplyItem(item: TimelineItem): item is ReplyItem {
  return isReplyItem(item) && typeof item.content === 'string' && !isPlanModeStatus(item.content);
}

/** Only with a command or a target does an activity say anything once it is over. A headline is the model's own words. */
export function namesActivity(item: StatusItem): boolean {
  return Boolean(item.command || item.thinkingHeadline) || !isVagueActivityStatusText(item.text);
}

/** Concrete work, which a rule sets apart from the answer that follows. */
export function isTurnSeparatorWorkItem(item: TimelineItem): boolean {
  if (item.type === 'status') return namesActivity(item);
  return item.type === 'diff' || item.type === 'playtest' || item.type === 'compaction';
}

/** Whether work stands between the reply at `index` and the message before it. */
export function shouldInsertTurnSeparatorBefore(timeline: Timeline, index: number): boolean {
  for (let before = index - 1; before >= 0; before -= 1) {
    const item = timeline[before];
    if (!item || item.type === 'user') return false;
    if (isTurnSeparatorWorkItem(item)) return true;
    if (isReplyItem(item) && !isPlanModeStatus(item.content)) return false;
  }
  return false;
}

export function countUserMessagesBeforeIndex(timeline: Timeline, endIndex: number): number {
  let messages = 0;
  for (let index = 0; index < endIndex; index += 1) if (timeline[index]?.type === 'user') messages += 1;
  return messages;
}

/** The one activity row that may spin while the chat's turn runs. */
export function findLastUnfinalizedStatusId(
  timeline: Timeline,
  { hideThinking = false } = {},
): string | null {
  for (let index = timeline.length - 1; index >= 0; index -= 1) {
    const item = timeline[index];
    if (!item || opensTurn(item)) return null;
    if (item.type !== 'status' || item.finalized || !namesActivity(item)) continue;
    if (!(hideThinking && item.thinkingHeadline)) return item.id;
  }
  return null;
}

/** Whether a kind of item counts as content: until a chat holds some, it welcomes its user. */
const IS_CONTENT = {
  user: true,
  assistant: true,
  emit: true,
  error: false,
  status: false,
  thinking: false,
  compaction: true,
  diff: true,
  playtest: false,
  image: true,
  render_gallery: true,
  vfx_sheet: true,
  blender_preview: false,
  raw_html: true,
  ask_question: true,
  plan_review: true,
  plan_enter: true,
} as const satisfies Record<TimelineItem['type'], boolean>;

export function isContent(item: TimelineItem): boolean {
  // Earlier versions stored kinds that nobody knows any more.
  return item.type === 'plan_review' ? item.status !== 'thread_started' : IS_CONTENT[item.type] === true;
}

/** The reasoning items whose headline an activity row shows in their place. */
export class HeadlineRows {
  private readonly shown = new Set<string>();

  constructor(timeline: Timeline) {
    for (const item of timeline) {
      if (item.type === 'status' && item.thinkingItemId) {
        this.shown.add(headlineKey(item.thinkingItemId, item.thinkingHeadline));
      }
    }
  }

  thinkingHasHeadlineStatus(item: ThinkingItem): boolean {
    if (this.shown.size === 0) return false;
    const headline = getThinkingStatusHeadline(item);
    return headline !== null && this.shown.has(headlineKey(item.id, headline));
  }
}

function headlineKey(itemId: string, headline = ''): string {
  return `${itemId}\n${headline}`;
}
