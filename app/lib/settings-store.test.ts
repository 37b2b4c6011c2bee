import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getSetting, init, setSetting } from './settings-store.ts';
import { newFolder } from './testing/new-folder.ts';

function withFile(content?: string): string {
  const folder = newFolder();
  const path = join(folder, 'quorvex-settings.json');
  if (content !== undefined) writeFileSync(path, content);
  init(folder);
  return path;
}

test.each([
  [undefined, false],
  ['{"transparencyEnabled": true}', true],
  ['{"transparencyEnabled": " On "}', true],
  ['{"transparencyEnabled": 0}', false],
  ['{"transparencyEnabled": "perhaps"}', false],
  ['{"transparencyEnabled": null}', false],
  ['[true]', false],
  ['{"transparencyEnabled": tr', false],
])('a file with %s reads as %s', (content, enabled) => {
  withFile(content);
  expect(getSetting('transparencyEnabled')).toBe(enabled);
});

test('a change keeps the other entries of the file, and the last of several wins', async () => {
  const path = withFile('{"other": [1], "transparencyEnabled": false}');
  await Promise.all([setSetting('transparencyEnabled', 'maybe'), setSetting('transparencyEnabled', 'YES ')]);
  expect(readFileSync(path, 'utf8')).toBe('{\n  "other": [\n    1\n  ],\n  "transparencyEnabled": true\n}');
});
