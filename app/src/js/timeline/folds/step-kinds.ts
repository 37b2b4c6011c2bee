/** Which activity rows belong together, told by their text. */

export type StepGroupKind = 'search' | 'blender';
export type StepIcon = 'search' | 'folder' | 'file-text' | 'terminal' | 'image' | 'box';

/** What a step that was cut off begins with. */
export const CUT_OFF_PREFIX = 'Interrupted: ';

/** The labels of the helper's hints with their past forms. */
const SEARCH_LABELS: readonly (readonly [label: string, icon: StepIcon])[] = [
  ['Looking closer at', 'search'],
  ['Looked closer at', 'search'],
  ['Searching', 'search'],
  ['Searched', 'search'],
  ['Exploring', 'folder'],
  ['Explored', 'folder'],
  ['Inspecting', 'file-text'],
  ['Inspected', 'file-text'],
  ['Reading', 'file-text'],
  ['Read', 'file-text'],
  ['Listing', 'folder'],
  ['Listed', 'folder'],
  ['Finding', 'search'],
  ['Found', 'search'],
  ['Checking', 'search'],
  ['Checked', 'search'],
  ['Getting', 'file-text'],
  ['Got', 'file-text'],
];

const BLENDER_STEP =
  /^(?:Running|Ran) Python(?![A-Za-z0-9_])|(?<![A-Za-z0-9_])Blender(?![A-Za-z0-9_])|^Import(?:ing|ed) animation(?![A-Za-z0-9_])/;

function findSearchLabel(text: string) {
  return SEARCH_LABELS.find(([label]) => text === label || text.startsWith(`${label} `));
}

/** The label that a search-like row begins with. */
export function matchSearchLabel(text: string): string | null {
  return findSearchLabel(text.trim())?.[0] ?? null;
}

/** A step that was cut off stays with its like. */
function readStep(text: string): string {
  const trimmed = text.trim();
  return trimmed.startsWith(CUT_OFF_PREFIX) ? trimmed.slice(CUT_OFF_PREFIX.length) : trimmed;
}

/** Blender first: "Checking Blender render" is no search. */
export function matchStepGroupKind(text: string): StepGroupKind | null {
  const trimmed = readStep(text);
  if (BLENDER_STEP.test(trimmed)) return 'blender';
  return findSearchLabel(trimmed) ? 'search' : null;
}

export function stepIconOf(kind: StepGroupKind, text: string): StepIcon {
  const trimmed = readStep(text);
  if (kind === 'search') return findSearchLabel(trimmed)?.[1] ?? 'search';
  if (/^(?:Running|Ran) Python\b/.test(trimmed)) return 'terminal';
  return /^Check(?:ing|ed)\b/.test(trimmed) ? 'image' : 'box';
}
