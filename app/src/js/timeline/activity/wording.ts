/** How the helper's hints are worded before they become a row. */

import { readRecord } from '../../core/outside-values.ts';
import type { Chat, DiffItem } from '../../core/records.ts';
import type { WorkingHint } from './working-hint-display.ts';

const SCRIPT_EDIT_LABELS: ReadonlySet<string> = new Set([
  'Editing script',
  'Editing scripts',
  'Edited script',
  'Edited scripts',
]);

const MIRROR_FILE = /^(?:[\w .()-]+\/)+[\w .()-]*\.luau?$/i;
const SCRIPT_ENDING = /(?:\.(?:client|server))?\.luau?$/i;

/** Edits that the agent makes through its shell name files of the script mirror; rows name scripts of the game. */
export function normalizeScriptMirrorStatus(label: string, detail: string): WorkingHint {
  if (!SCRIPT_EDIT_LABELS.has(label.trim()) || !detail.trim()) return { label, detail };
  const lines = linesOf(detail).filter((line) => !/^\d+$/.test(line) && line.toLowerCase() !== 'src');
  const paths = lines.map(toGamePath);
  if (paths.includes(null)) return { label, detail: lines.join('\n') };
  const isSingle = paths.length === 1;
  const verb = label.trim().startsWith('Edited') ? 'Edited' : 'Editing';
  return { label: isSingle ? verb : label, detail: paths.join('\n') };
}

function linesOf(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim().replace(/^-\s+/, '').trim())
    .filter(Boolean);
}

function toGamePath(line: string): string | null {
  if (/^game\./i.test(line)) return line;
  const path = line.replaceAll('\\', '/').replace(/^\/+|\/+$/g, '');
  return MIRROR_FILE.test(path) ? `game.${path.replace(SCRIPT_ENDING, '').replaceAll('/', '.')}` : null;
}

const withSlashes = (path: string) => path.replaceAll('\\', '/');

export function mapPathToGamePath(detail: string, chat: Pick<Chat, 'pathMappings'> | null): string {
  const mappings = chat?.pathMappings;
  if (!detail || !mappings) return detail;
  if (Object.hasOwn(mappings, detail)) return mappings[detail] || detail;
  const wanted = withSlashes(detail);
  return Object.entries(mappings).find(([local]) => withSlashes(local) === wanted)?.[1] ?? detail;
}

/** A script that is read again after an edit in the same turn is being verified. */
export function normalizeScriptStatusLabel(
  label: string,
  detail: string,
  chat: Pick<Chat, 'timeline'> | null,
): string {
  const trimmed = label.trim();
  if (!/^Reading\s+L\d/i.test(trimmed) || !hasDiffForScriptSinceLastUserMessage(chat, detail)) return label;
  return trimmed.replace(/^Reading/i, 'Verifying');
}

export function hasDiffForScriptSinceLastUserMessage(
  chat: Pick<Chat, 'timeline'> | null,
  scriptPath: string,
): boolean {
  const wanted = withSlashes(scriptPath).trim();
  const timeline = chat?.timeline ?? [];
  for (let index = timeline.length - 1; wanted && index >= 0; index -= 1) {
    const item = timeline[index];
    if (!item || item.type === 'user') break;
    if (item.type === 'diff' && withSlashes(pathOfDiff(item)).trim() === wanted) return true;
  }
  return false;
}

export function parseTimelineDiff(item: Pick<DiffItem, 'content'>): Record<string, unknown> | null {
  // Older chats may hold the record itself.
  return readRecord(item.content);
}

function pathOfDiff(item: DiffItem): string {
  if (item.path) return item.path;
  const diff = parseTimelineDiff(item);
  return String(diff?.path || diff?.fileName || '');
}

export function collapseMultilineDetail(detail: string): string {
  return detail.includes('\n') ? linesOf(detail).join(' • ') : detail;
}

export interface SearchInScript {
  query: string;
  path: string;
}

/** `"query" in game.Path`, with quotes of the query escaped. */
export function parseSearchInScriptDetail(detail: string): SearchInScript | null {
  const match = /^"((?:\\.|[^"\\])*)"\s+in\s+(game\..+)$/is.exec(detail.trim());
  if (!match) return null;
  const [, query = '', path = ''] = match;
  return { query: query.replaceAll('\\"', '"').replaceAll('\\\\', '\\'), path: path.trim() };
}

const SCRIPT_LABELS: ReadonlySet<string> = new Set([
  'Editing',
  'Editing scripts',
  'Edited scripts',
  'Disabled script',
]);
const SCRIPT_PLACE = /game\.|\.lua$|ServerScriptService|ReplicatedStorage|StarterPlayer|StarterGui/;

export function isLineRangeReadStatus(label: string): boolean {
  return /^(?:Reading|Read|Verifying|Verified)\s+L\d/i.test(label.trim());
}

/** The scripts that a row names, when its label is one that is followed by scripts; else null. */
export function findNamedScripts(label: string, detail: string): string[] | null {
  if (!SCRIPT_LABELS.has(label) && !isLineRangeReadStatus(label)) return null;
  const paths = detail
    .split(' • ')
    .map((path) => path.trim())
    .filter(Boolean);
  return paths.length > 0 && paths.every((path) => SCRIPT_PLACE.test(path)) ? paths : null;
}

const SAVED_SCRIPT_ROW = /^\s*(Search(?:ing|ed)|Read(?:ing)? L\d[\d,-]*)\s+((?:"|game\.).+?)\s*$/i;

/** Label and script of a saved search or read; the detail of any other row is empty. */
export function splitSavedText(text: string): WorkingHint {
  const [, label = '', detail = ''] = SAVED_SCRIPT_ROW.exec(text) ?? [];
  return { label, detail };
}

export function joinStatusText(label: string, detail: string): string {
  return detail ? `${label} ${detail}` : label;
}
