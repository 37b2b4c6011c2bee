/** The record of an effect's frames. Frames and stored chats may hold anything, so both are cleaned here. */
import { cutText } from '../../core/cut-text.ts';
import { isRecord, readList, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';
import { randomId } from '../../core/random-id.ts';
import type { TimelineItem, VfxFrame, VfxSheetItem } from '../../core/records.ts';

const MAX_FRAMES = 48;
const NAME_MAX = 80;
const FOCUS_MAX = 200;
const MAX_TIME_SECONDS = 600;
const MAX_SIDE_PX = 16384;
const VIEWS = ['iso', 'front', 'back', 'left', 'right', 'top'] as const;

type Message = Readonly<Record<string, unknown>>;

export const readEffectName = (value: unknown): string => cutText(readTrimmedText(value), NAME_MAX);

export function isVfxFrameMessage(message: Message): boolean {
  return readEffectName(message.vfx_sheet) !== '';
}

function readWholeNumber(value: unknown, least: number, most: number): number | null {
  const number = toFiniteNumber(value);
  return number !== null && Number.isInteger(number) && number >= least && number <= most ? number : null;
}

/** A bad field is left out; only a frame without a path is none. */
export function sanitizeVfxFrame(raw: unknown): VfxFrame | null {
  if (!isRecord(raw)) return null;
  const path = readTrimmedText(raw.path);
  if (!path) return null;
  const time = toFiniteNumber(raw.time);
  const view = VIEWS.find((known) => known === readTrimmedText(raw.view).toLowerCase());
  const focus = cutText(readTrimmedText(raw.focus), FOCUS_MAX);
  const width = readWholeNumber(raw.width, 1, MAX_SIDE_PX);
  const height = readWholeNumber(raw.height, 1, MAX_SIDE_PX);
  const seq = readWholeNumber(raw.seq, 0, Number.MAX_SAFE_INTEGER);
  return {
    path,
    ...(time !== null && time >= 0 && time <= MAX_TIME_SECONDS && { time: Math.round(time * 1000) / 1000 }),
    ...(view && { view }),
    ...(focus && { focus }),
    ...(width && height && { width, height }),
    ...(seq !== null && { seq }),
  };
}

/** The frames that arrived last, in playback order; those without a time follow as they came. */
export function sortVfxFrames(frames: readonly VfxFrame[]): VfxFrame[] {
  const timeOf = (frame: VfxFrame) => frame.time ?? MAX_TIME_SECONDS + 1;
  return frames
    .map((frame, position) => ({ ...frame, seq: frame.seq ?? position }))
    .sort((a, b) => a.seq - b.seq)
    .slice(-MAX_FRAMES)
    .sort((a, b) => timeOf(a) - timeOf(b));
}

export function sanitizeVfxFrames(list: unknown): VfxFrame[] {
  return sortVfxFrames(readList(list).flatMap((raw) => sanitizeVfxFrame(raw) ?? []));
}

/** The file plays no part: a new capture of a moment replaces the old one. */
function isSameShot(a: VfxFrame, b: VfxFrame): boolean {
  return a.time !== undefined && a.time === b.time && a.focus === b.focus && a.view === b.view;
}

/** A sheet collects frames until the user says something. */
function findOpenSheet(timeline: readonly TimelineItem[], name: string): VfxSheetItem | null {
  const found = timeline.findLast(
    (item) =>
      item.type === 'user' ||
      (item.type === 'vfx_sheet' && readEffectName(item.name).toLowerCase() === name.toLowerCase()),
  );
  return found?.type === 'vfx_sheet' ? found : null;
}

/** Changes the timeline in place. Null when the message has no usable name or frame. */
export function upsertVfxSheetItem(
  timeline: TimelineItem[],
  message: Message,
  now = Date.now(),
): { item: VfxSheetItem; created: boolean } | null {
  const name = readEffectName(message.vfx_sheet);
  const { path, vfx_time: time, view, caption: focus, width, height } = message;
  const frame = sanitizeVfxFrame({ path, time, view, focus, width, height });
  if (!name || !frame) return null;

  const sheet = findOpenSheet(timeline, name);
  if (!sheet) {
    const id = `vfx-sheet-${now}-${randomId(6)}`;
    const item: VfxSheetItem = {
      type: 'vfx_sheet',
      id,
      timestamp: now,
      name,
      frames: [{ ...frame, seq: 0 }],
    };
    timeline.push(item);
    return { item, created: true };
  }
  const stored = sanitizeVfxFrames(sheet.frames);
  const seq = Math.max(-1, ...stored.map((known) => known.seq ?? 0)) + 1;
  sheet.frames = sortVfxFrames([...stored.filter((known) => !isSameShot(known, frame)), { ...frame, seq }]);
  return { item: sheet, created: false };
}

/** 0.30s, 1:02.50 */
export function formatVfxTime(seconds: number): string {
  const hundredths = Math.round(seconds * 100);
  const minutes = Math.floor(hundredths / 6000);
  const rest = ((hundredths % 6000) / 100).toFixed(2);
  return minutes === 0 ? `${rest}s` : `${minutes}:${rest.padStart(5, '0')}`;
}
