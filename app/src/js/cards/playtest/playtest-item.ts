/** The record of a playtest. A stored one may hold anything, so its lists are read through here. */
import { isRecord, readList, readText, readTrimmedText } from '../../core/outside-values.ts';
import type { PlaytestItem, PlaytestScreenshot, PlaytestScript } from '../../core/records.ts';
import { opensTurn, type Timeline } from '../../timeline/turns/turns.ts';

export const STATUS_TEXTS = {
  starting: 'Starting...',
  server: 'Running server script...',
  client: 'Running client script...',
  complete: 'Playtest complete',
  /** The playtest's turn ended before it did. Never stored. */
  cutShort: 'Stopped',
} as const;

export function contextOf({ runContext }: Pick<PlaytestScript, 'runContext'>): 'server' | 'client' {
  return runContext === 'server' ? 'server' : 'client';
}

const ABSOLUTE_SOURCE = /^(?:(?:data|file|https?):|[a-z]:[\\/]|\/|\\\\)/i;

export function createPlaytestItem(timeline: Timeline, now: number): PlaytestItem {
  let stamp = now;
  // One playtest may stop and the next start within a millisecond.
  while (timeline.some(({ id }) => id === `playtest-${stamp}`)) stamp += 1;
  return {
    type: 'playtest',
    id: `playtest-${stamp}`,
    timestamp: now,
    status: 'active',
    statusText: STATUS_TEXTS.starting,
    scripts: [],
    finalMessage: null,
    collapsed: false,
  };
}

export function findNewestPlaytest(timeline: Timeline): PlaytestItem | null {
  return timeline.findLast((item) => item.type === 'playtest') ?? null;
}

/** The newest playtest of the chat's last turn. */
export function findPlaytestOfTurn(timeline: Timeline): PlaytestItem | null {
  const item = timeline.findLast((candidate) => candidate.type === 'playtest' || opensTurn(candidate));
  return item?.type === 'playtest' ? item : null;
}

export function scriptsOf(item: PlaytestItem): PlaytestScript[] {
  return Array.isArray(item.scripts) ? item.scripts.filter((script) => isRecord(script)) : [];
}

function decodePath(path: string): string {
  try {
    return decodeURI(path);
  } catch {
    // A percent sign that belongs to the file's name.
    return path;
  }
}

/** A picture without a name is numbered by its place in the list, the unusable ones counted. */
function readScreenshots(list: unknown, readPath: (path: string) => string): PlaytestScreenshot[] {
  return readList(list).flatMap((entry: unknown, index) => {
    if (!isRecord(entry)) return [];
    const path = readPath(readTrimmedText(entry.path));
    const filename = readTrimmedText(entry.filename) || `Screenshot ${index + 1}`;
    return ABSOLUTE_SOURCE.test(path) ? [{ path, filename }] : [];
  });
}

/** Reads the screenshots of a frame. */
export function normalizeScreenshots(list: unknown): PlaytestScreenshot[] {
  return readScreenshots(list, decodePath);
}

/** Screenshots of a stored script: their paths were decoded when they came. */
export function screenshotsOf(script: PlaytestScript): PlaytestScreenshot[] {
  return mergeScreenshots(readScreenshots(script.screenshots, (path) => path));
}

/** The first entry for a path wins. */
export function mergeScreenshots(...lists: readonly PlaytestScreenshot[][]): PlaytestScreenshot[] {
  const byPath = new Map<string, PlaytestScreenshot>();
  for (const screenshot of lists.flat()) {
    if (!byPath.has(screenshot.path)) byPath.set(screenshot.path, screenshot);
  }
  return [...byPath.values()];
}

/** Older items have only their final message. */
export function resultMessagesOf({ resultMessages, finalMessage }: PlaytestItem): string[] {
  const messages =
    Array.isArray(resultMessages) && resultMessages.length > 0 ? resultMessages : [finalMessage];
  return messages.map(readText).filter((message) => message.trim() !== '');
}

/** The result and the stop usually bring the same text. */
export function appendResultMessage(item: PlaytestItem, text: string): void {
  const message = text.trim();
  if (!message) return;
  const messages = resultMessagesOf(item);
  item.resultMessages = messages.at(-1) === message ? messages : [...messages, message];
  item.finalMessage = message;
}

export interface RunningCard {
  id: string;
  /** What the agent does right now. It is never stored; without it the card tells of its newest script. */
  step?: string;
}

/** `running` is null for a card that doesn't run. */
export function describeStatus(item: PlaytestItem, running: RunningCard | null): string {
  if (running) return running.step ?? (readText(item.statusText) || STATUS_TEXTS.starting);
  if (item.status !== 'stopped') return STATUS_TEXTS.cutShort;
  return readText(item.statusText) || STATUS_TEXTS.complete;
}
