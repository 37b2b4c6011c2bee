/**
 * Which items of a finished turn fold behind one header, so that its answer stays in view. Planned anew at each render
 * and never stored.
 */
import type { TimelineItem } from '../../core/records.ts';
import { opensTurn, type Timeline } from '../turns/turns.ts';

export interface TurnFold {
  key: string;
  /** Null when it can't be told. */
  durationMs: number | null;
  /** Nothing but thoughts is folded. */
  reasoningOnly: boolean;
  /** The folded items, in the order of the timeline. */
  items: readonly TimelineItem[];
  /** More of the work lies above what is drawn, so the fold stands above all that is drawn of its turn. */
  beginsAbove: boolean;
}

type ItemTest = (item: TimelineItem) => boolean;

interface TurnWorkOptions {
  /** Index of the first item that is drawn. */
  startIndex?: number;
  /** Where the running turn begins; from there on nothing folds. */
  liveFromIndex?: number;
  isWork?: ItemTest;
  isText?: ItemTest;
}

/** The items between two messages of the user; `end` is exclusive. */
interface Segment {
  start: number;
  end: number;
}

export function planTurnWork(timeline: Timeline, options: TurnWorkOptions = {}): Map<TimelineItem, TurnFold> {
  const {
    startIndex = 0,
    liveFromIndex = timeline.length,
    isWork = () => false,
    isText = () => false,
  } = options;
  const folds = new Map<TimelineItem, TurnFold>();
  for (const whole of segmentsOf(timeline, startIndex)) {
    const counts: ItemTest = (item) => isWork(item) || isText(item);
    const { start, end } = withoutCompact(timeline, whole, counts);
    if (start >= liveFromIndex) break;
    const segment = { start, end: Math.min(end, liveFromIndex) };
    if (!endsWithAnswer(timeline, segment.start, isWork, isText)) continue;
    const items = timeline.slice(Math.max(segment.start, startIndex), segment.end);
    const lastWork = items.findLastIndex(isWork);
    const members = items.filter((item, index) => isWork(item) || (index < lastWork && isText(item)));
    const work = members.filter(isWork);
    if (work.length === 0) continue;
    const opening = timeline[segment.start - 1];
    const fold: TurnFold = {
      key: opening?.id || timeline[segment.start]?.id || `turn-${segment.start}`,
      durationMs: measureSegment(timeline, segment, counts),
      reasoningOnly: work.every(({ type }) => type === 'thinking'),
      items: members,
      beginsAbove: timeline.slice(segment.start, startIndex).some(counts),
    };
    for (const member of members) folds.set(member, fold);
  }
  return folds;
}

/** Passes over segments that end before the drawn items, so that a long history costs nothing. */
function* segmentsOf(timeline: Timeline, startIndex: number): Generator<Segment> {
  let start = timeline.findLastIndex((item, index) => index < startIndex && item.type === 'user') + 1;
  for (let index = start; index <= timeline.length; index += 1) {
    if (index < timeline.length && timeline[index]?.type !== 'user') continue;
    if (index > startIndex) yield { start, end: index };
    start = index + 1;
  }
}

/** A compaction at the end of a turn was asked for after it: neither its row nor its time belongs to the turn's work. */
function withoutCompact(timeline: Timeline, { start, end }: Segment, counts: ItemTest): Segment {
  const next = timeline[end];
  if (next && !opensTurn(next)) return { start, end };
  const items = timeline.slice(start, end);
  const last = items.findLastIndex((item) => item.type !== 'compaction' && counts(item));
  const compact = items.findIndex((item, index) => index > last && item.type === 'compaction');
  return { start, end: compact < 0 ? end : start + compact };
}

/** A turn that was stopped in the middle of its work would otherwise show nothing but a header. */
function endsWithAnswer(timeline: Timeline, start: number, isWork: ItemTest, isText: ItemTest): boolean {
  let answered = false;
  for (let index = start; index < timeline.length; index += 1) {
    const item = timeline[index];
    if (!item || opensTurn(item)) break;
    if (item.type === 'compaction') continue;
    if (isWork(item)) answered = false;
    else if (isText(item)) answered = true;
  }
  return answered;
}

const isTime = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;

/** A note or picture may still come long after the last of the work and the answer. */
function measureSegment(timeline: Timeline, { start, end }: Segment, counts: ItemTest): number | null {
  const opening = timeline[start - 1]?.timestamp;
  const all = timeline.slice(start, end);
  const items = all.slice(0, all.findLastIndex(counts) + 1);
  const recorded = items
    .map((item) => ('actionDurationMs' in item ? item.actionDurationMs : null))
    .filter(isTime);
  if (recorded.length > 0) return Math.max(...recorded);
  const times = items.map(({ timestamp }) => timestamp).filter(isTime);
  const began = isTime(opening) ? opening : times[0];
  if (began === undefined || times.length === 0) return null;
  return times.reduce((latest, time) => Math.max(latest, time)) - began;
}

/** 45s, 2m 57s, 1h 5m. */
export function formatWorkedDuration(milliseconds: number | null | undefined): string {
  if (typeof milliseconds !== 'number' || !Number.isFinite(milliseconds) || milliseconds < 0) return '';
  const seconds = Math.max(1, Math.round(milliseconds / 1000));
  const minutes = Math.floor(seconds / 60);
  if (minutes >= 60) return `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}

export function turnWorkLabel({ durationMs, reasoningOnly }: TurnFold): string {
  const verb = reasoningOnly ? 'Thought' : 'Worked';
  const duration = formatWorkedDuration(durationMs);
  return duration ? `${verb} for ${duration}` : verb;
}
