/** Short texts for the interface. Lengths count UTF-16 units. */
import { cutText } from './cut-text.ts';

/** 850ms, 42s, 3m 7s, 75m 0s. */
export function formatDuration(milliseconds: number): string {
  if (milliseconds < 1000) return `${milliseconds}ms`;
  const seconds = Math.floor(milliseconds / 1000);
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

/** counted(2, 'file was', 'files were') is "2 files were". */
export function counted(count: number, one: string, several: string): string {
  return `${count} ${count === 1 ? one : several}`;
}

/** Stands for a prompt of pictures alone. */
export function describeImageOnlyPrompt(count: number): string {
  return count === 1 ? '[Image attached]' : `[${count} images attached]`;
}

/** "Obby" for C:\Games\Obby\, of whatever system the path is. */
export function lastNameOf(path: string): string {
  return path.split(/[/\\]/).findLast(Boolean) ?? path;
}

/** Keeps both ends, which tell paths apart. */
export function truncateMiddle(text: string, maxLength = 40): string {
  if (!text || text.length <= maxLength) return text;
  const half = Math.max(0, Math.floor((maxLength - 3) / 2));
  // The end must not begin with the second half of a character.
  const end = text.slice(text.length - half).replace(/^[\uDC00-\uDFFF]/, '');
  return `${cutText(text, half)}...${end}`;
}

const PAST_TENSE: ReadonlyMap<string, string> = new Map([
  ['Exploring', 'Explored'],
  ['Searching', 'Searched'],
  ['Looking closer at', 'Looked closer at'],
  ['Reading', 'Read'],
  ['Writing', 'Wrote'],
  ['Editing', 'Edited'],
  ['Running Studio command', 'Ran Studio command'],
  ['Running', 'Ran'],
  ['Installing', 'Installed'],
  ['Importing', 'Imported'],
  ['Building', 'Built'],
  ['Testing', 'Tested'],
  ['Fetching', 'Fetched'],
  ['Connecting', 'Connected'],
  ['Downloading', 'Downloaded'],
  ['Uploading', 'Uploaded'],
  ['Creating', 'Created'],
  ['Deleting', 'Deleted'],
  ['Updating', 'Updated'],
  ['Loading', 'Loaded'],
  ['Listing', 'Listed'],
  ['Saving', 'Saved'],
  ['Analyzing', 'Analyzed'],
  ['Processing', 'Processed'],
  ['Compiling', 'Compiled'],
  ['Executing', 'Executed'],
  ['Cloning', 'Cloned'],
  ['Pushing', 'Pushed'],
  ['Pulling', 'Pulled'],
  ['Committing', 'Committed'],
  ['Compacting', 'Compacted'],
  ['Thinking', 'Thought'],
  ['Checking', 'Checked'],
  ['Verifying', 'Verified'],
  ['Inspecting', 'Inspected'],
  ['Getting', 'Got'],
  ['Starting', 'Started'],
  ['Stopping', 'Stopped'],
  ['Finding', 'Found'],
  ['Moving', 'Moved'],
  ['Resetting', 'Reset'],
  ['Working', 'Worked'],
  ['Onboarding', 'Onboarded'],
]);

/** "Reading config.lua" becomes "Read config.lua"; a label whose verb isn't known stays. */
export function toPastTense(label: string): string {
  const whole = PAST_TENSE.get(label);
  if (whole !== undefined) return whole;
  const space = label.indexOf(' ');
  const verb = PAST_TENSE.get(label.slice(0, Math.max(0, space)));
  return verb === undefined ? label : verb + label.slice(space);
}

const TEMPORARY_FOLDERS = ['/temp/', '/tmp/', '/var/folders/', 'appdata/local/temp/'];

export function isTempPath(path: string): boolean {
  const normalized = path.toLowerCase().replaceAll('\\', '/');
  return TEMPORARY_FOLDERS.some((folder) => normalized.includes(folder));
}
