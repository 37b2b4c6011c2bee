/**
 * What becomes of a script when a rewind takes its edits back, and when Cancel undoes that: plain rules over what is
 * known of it. Files are read. Scripts in Studio can't be, so their text follows from the changes that the chats know.
 */
import type { ScriptChange, ScriptRevert, ScriptText } from '../../core/records.ts';

/** What stands in a script now. Null when that can't be told: then nothing may replace it. */
export type Standing = { text: ScriptText } | null;

/** A change that another chat of the account knows. */
export interface ForeignChange extends ScriptChange {
  isSameProject: boolean;
}

/**
 * Several games may have a script of one name, also in one project. So a foreign change counts only if it has begun from,
 * or led to, a known text of this script, or began from one that shares most of its lines. After any other in the same
 * project nobody knows whose text stands there; those of other projects belong to other games.
 */
export function findStanding(own: readonly ScriptChange[], foreign: readonly ForeignChange[]): Standing {
  const known = new Set(own.flatMap(({ before, after }) => [before, after]));
  // An empty text tells nothing: any new script begins from it.
  known.delete('');
  const changes = [
    ...own.map((change) => ({ ...change, isOwn: true, isSameProject: true })),
    ...foreign.map((change) => ({ ...change, isOwn: false })),
  ].toSorted((one, other) => one.timestamp - other.timestamp);
  let text = own[0]?.before ?? '';
  let isSure = true;
  for (const { before, after, isOwn, isSameProject } of changes) {
    if (isOwn || known.has(before) || known.has(after) || sharesMostLines(before, text)) {
      for (const one of [before, after]) if (one) known.add(one);
      text = after;
      isSure = true;
    } else if (isSameProject) {
      isSure = false;
    }
  }
  return isSure ? { text } : null;
}

function sharesMostLines(one: string, other: string): boolean {
  const [lines, others] = [one, other].map(
    (text) => new Set(text.split('\n').flatMap((line) => line.trim() || [])),
  ) as [Set<string>, Set<string>];
  const shared = [...lines].filter((line) => others.has(line)).length;
  return shared * 2 > Math.max(lines.size, others.size);
}

type RevertedTexts = Pick<ScriptRevert, 'found' | 'written' | 'replaced' | 'foundLater'>;

/** Nobody has changed the script since the revert, which may have failed. */
const isUntouched = (text: ScriptText, { written, replaced }: RevertedTexts) =>
  text === written || text === replaced;

export interface RevertFacts {
  standing: Standing;
  /** The text before the first edit that is taken back, and after the last. */
  before: ScriptText;
  after: string;
  /** What a rewind has done to the script already, while its edit is open. */
  earlier?: RevertedTexts;
}

/** What to write, and what Cancel has to know of it. Null: the script is left as it is, and named. */
export function decideRevert({ standing, before, after, earlier }: RevertFacts): RevertedTexts | null {
  if (!standing) return null;
  const { text } = standing;
  const write = { written: before, replaced: text };
  if (!earlier) {
    // The edits have left a file, which was moved or deleted since. Its edits may live on elsewhere.
    if (text === null && after !== '') return null;
    return { ...write, found: text };
  }
  const { found, foundLater } = earlier;
  const last = foundLater ?? found;
  if (isUntouched(text, earlier) || text === last) return { ...write, found, foundLater };
  if (text === null) return null;
  const hadNoEffect = last === earlier.written && foundLater === undefined;
  return hadNoEffect ? { ...write, found: text } : { ...write, found: last, foundLater: text };
}

export interface Return {
  text: ScriptText;
  /** The text that the first revert had found doesn't come back, but a later one, so the script is named. */
  isPartial: boolean;
}

/** What Cancel writes. Null: somebody has changed the script since. It is left as it is, and named. */
export function decideReturn(standing: Standing, revert: RevertedTexts): Return | null {
  const { found, foundLater } = revert;
  const text = foundLater ?? found;
  if (!standing || !(isUntouched(standing.text, revert) || standing.text === text)) return null;
  return { text, isPartial: foundLater !== undefined };
}
