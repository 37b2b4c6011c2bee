import { expect, test } from 'vitest';
import { displayWorkingHint } from './working-hint-display.ts';

test.each([
  [' Connection hiccup ', '', 'Reconnecting', 'Picking up where it left off…'],
  ['Reconnecting', 'Reconnecting... 2/5', 'Reconnecting', 'Picking up where it left off…'],
  ['Reconnecting', ' ', 'Reconnecting', ' '],
  ['Reconnecting Claude', 'x', 'Reconnecting Claude', 'x'],
])('%s, %s is shown as %s, %s', (label, detail, shownLabel, shownDetail) => {
  expect(displayWorkingHint(label, detail)).toEqual({ label: shownLabel, detail: shownDetail });
});
