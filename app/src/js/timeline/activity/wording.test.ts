/*
 * Pins down the wording rules for activity rows: how hints become labels and details, how texts
 * are sorted into kinds, how saved rows read once finished, and how long commands and outputs are
 * cut. The functions are called directly with plain objects and fixed times, so no hub or page is
 * needed. Tables hold one case per row, with the expected results in the last columns.
 */
import { expect, test } from 'vitest';
import type { StatusItem } from '../../core/records.ts';
import { matchStepGroupKind } from '../folds/step-kinds.ts';
import { isQuickLookupStatusText, isVagueActivityStatusText } from './activity-kinds.ts';
import { capCommandText, capOutputText, statusCommandsMatch } from './command-text.ts';
import { finalizeTimelineItem } from './steps.ts';
import {
  collapseMultilineDetail,
  mapPathToGamePath,
  normalizeScriptMirrorStatus,
  normalizeScriptStatusLabel,
  parseSearchInScriptDetail,
  splitSavedText,
} from './wording.ts';

// A single script moves into the detail as a game path, and the label shrinks to its verb; with
// two, the label stays. One line that isn't a script, such as notes.txt, keeps all the paths as
// they are, without their list marks. Lines like 'src' and '12' are dropped.
test.each([
  ['Editing scripts', '- StarterPlayer/Scripts/Foo.client.lua', 'Editing', 'game.StarterPlayer.Scripts.Foo'],
  ['Edited script', 'src\n12\nA\\B.luau', 'Edited', 'game.A.B'],
  ['Editing scripts', 'A/B.lua\ngame.C', 'Editing scripts', 'game.A.B\ngame.C'],
  ['Editing scripts', '- A/B.lua\n- notes.txt', 'Editing scripts', 'A/B.lua\nnotes.txt'],
  ['Editing scripts', 'src\n12', 'Editing scripts', ''],
  ['Reading', 'A/B.lua', 'Reading', 'A/B.lua'],
])('%s %j becomes %s %j', (label, detail, newLabel, newDetail) => {
  expect(normalizeScriptMirrorStatus(label, detail)).toEqual({ label: newLabel, detail: newDetail });
});

test('local paths show as the scripts that they hold', () => {
  const chat = { pathMappings: { 'C:\\src\\a.lua': 'game.A' } };
  // The mapping's key has backslashes and the lookup has slashes, yet they match.
  expect(mapPathToGamePath('C:/src/a.lua', chat)).toBe('game.A');
  // Every plain object inherits 'constructor', so a lookup that didn't check for own keys would
  // return a function here.
  expect(mapPathToGamePath('constructor', chat)).toBe('constructor');
});

test('reading a script again after its edit is verifying it, until the next message', () => {
  const diff = { type: 'diff', id: 'd', timestamp: 1, content: '{"path":"game.A"}' } as const;
  const message = { type: 'user', id: 'u', timestamp: 1, content: '', bubbleVariant: 'steer' } as const;
  const label = (timeline: (typeof diff | typeof message)[]) =>
    normalizeScriptStatusLabel('Reading L10-40', 'game.A', { timeline });
  // Only the verb changes; the line range stays in the label.
  expect(label([message, diff])).toBe('Verifying L10-40');
  expect(label([diff, message])).toBe('Reading L10-40');
});

test('details', () => {
  expect(collapseMultilineDetail('- a\r\n\n  - b ')).toBe('a • b');
  // Escaped quotes and backslashes are undone in the query, and the path runs to the end, spaces
  // included.
  expect(parseSearchInScriptDetail(String.raw`"say \"hi\" \\ " in game.A b`)).toEqual({
    query: String.raw`say "hi" \ `,
    path: 'game.A b',
  });
  expect(parseSearchInScriptDetail('"x" in lobby')).toBeNull();
  // A line range belongs to the label and marks where the detail begins; without one, the text
  // isn't split.
  expect(splitSavedText('Read L1-4,9 game.A')).toEqual({ label: 'Read L1-4,9', detail: 'game.A' });
  expect(splitSavedText('Read game.A').detail).toBe('');
});

// 'Readings' matches nothing, which shows that the verb has to be a whole word.
test.each([
  ['Reading scripts', true, true, 'search'],
  ['Searched script changes', true, false, 'search'],
  ['Reading L1-20', false, true, 'search'],
  ['Readings', false, false, null],
  ['Checking Blender render', false, false, 'blender'],
  ['Running Python', false, false, 'blender'],
  ['Importing animation', false, false, 'blender'],
  ['Looking closer at x', false, true, 'search'],
])('%s: vague %s, lookup %s, in a box %s', (text, vague, lookup, group) => {
  expect(isVagueActivityStatusText(text)).toBe(vague);
  expect(isQuickLookupStatusText(text)).toBe(lookup);
  expect(matchStepGroupKind(text)).toBe(group);
});

// The times are 1000 and 1850, hence 850ms. Only bare thinking or working gets a duration, and an
// empty text counts as 'Working'.
test.each([
  ['Thinking', 'Thought for 850ms'],
  ['Working', 'Worked for 850ms'],
  ['Working on the map', 'Worked on the map'],
  ['Running Studio command', 'Ran Studio command'],
  ['Looking closer at x', 'Looking closer at x'],
  ['', 'Worked for 850ms'],
])('a saved row "%s" is finished as "%s"', (text, settled) => {
  const item: StatusItem = { type: 'status', id: 's', timestamp: 1000, text, finalized: false };
  finalizeTimelineItem(item, 1850);
  expect(item).toMatchObject({ text: settled, finalized: true });
});

test('a cut command still finds its output', () => {
  // The emoji takes two UTF-16 units, the 4096th and 4097th, so a cut after 4096 would fall
  // between them.
  const command = `${'é'.repeat(4095)}😀${'x'.repeat(900)}`;
  const cut = capCommandText(command);
  // The pair would have been split.
  expect(cut).toBe(`${'é'.repeat(4095)}\n-- … truncated`);
  expect(capCommandText(command.slice(0, 4095))).toBe(command.slice(0, 4095));
  expect(statusCommandsMatch(cut, command)).toBe(true);
  // The last character before the mark may differ and the command still matches.
  expect(statusCommandsMatch(cut.replace('é\n', '?\n'), command)).toBe(true);
  // A shorter command that lacks the truncation mark has to be equal, not just a beginning.
  expect(statusCommandsMatch('a', 'ab')).toBe(false);
  expect(statusCommandsMatch('', '')).toBe(false);
  // The 8194 characters keep 4096 at each end, which leaves 2 to report.
  expect(capOutputText(`${'a'.repeat(4096)}bb${'c'.repeat(4096)}`)).toContain(
    'a\n... [2 chars truncated] ...\nc',
  );
});
