import { expect, test } from 'vitest';
import type { CustomServer } from './presets.ts';
import { buildServer, draftOf } from './server-draft.ts';

function edit(
  original: CustomServer,
  field: 'commandLine' | 'env' | 'headers',
  change: (text: string) => string,
) {
  const draft = draftOf({ original });
  return buildServer({ ...draft, [field]: change(draft[field]) }, { original });
}

const PEM = '--BEGIN\r\nabc=\n--END ';
const ALIKE = { A: 'x\r\nB=2', B: '2', C: 'x\nB=2', D: 'x' };

test.each([
  ['nothing', ALIKE, (box: string) => box, ALIKE],
  ['a line more', { KEY: PEM }, (box: string) => `N=1\n${box}\n\nM = 2`, { N: '1', KEY: PEM, M: '2' }],
  ['the empty last line', { KEY: `${PEM}\r\n` }, (box: string) => `${box}N=1`, { KEY: `${PEM}\r\n`, N: '1' }],
  ['a line break behind a word', { KEY: PEM, B: '2\n' }, (box: string) => box.trim(), { KEY: PEM, B: '2' }],
  ['a line more beside values alike', ALIKE, (box: string) => `${box}\nE=3`, { ...ALIKE, E: '3' }],
  [
    'the order',
    { KEY: PEM, B: '2' },
    (box: string) => `B=2\n${box.replace('\nB=2', '')}`,
    { B: '2', KEY: PEM },
  ],
  ['a name', { KEY: PEM, B: '--BEGIN' }, (box: string) => box.replace('KEY', 'PEM'), { PEM, B: '--BEGIN' }],
  ['a copy', { KEY: PEM }, (box: string) => `${box}\n${box.replace('KEY', 'PEM')}`, { KEY: PEM, PEM }],
  ['an entry less', { KEY: PEM, B: '2' }, () => 'B=2', { B: '2' }],
  ['a value', { KEY: PEM, B: '1\n2' }, (box: string) => box.replace('1\n2', '3'), { KEY: PEM, B: '3' }],
])('an edit of %s leaves the other entries their stored values', (_, env, change, expected) => {
  const command: CustomServer = { name: 'a', enabled: true, type: 'stdio', command: 'npx', args: [], env };
  expect(edit(command, 'env', change)).toEqual({ servers: [{ ...command, env: expected }] });
});

test('so does a header more', () => {
  const headers = { 'X-Key': PEM, 'X-Spaced': ' 1 ' };
  const web: CustomServer = { name: 'a', enabled: true, type: 'http', url: 'https://x.dev', headers };
  expect(edit(web, 'headers', (box) => `${box}\nX-New:2`)).toEqual({
    servers: [{ ...web, headers: { ...headers, 'X-New': '2' } }],
  });
});

test('another word in the command leaves the others their quotes and line breaks', () => {
  const args = ['{"a":1}', "{'a':1}", 'two\nlines', ''];
  const original: CustomServer = { name: 'a', enabled: true, type: 'stdio', command: 'npx', args };
  expect(edit(original, 'commandLine', (line) => line.replace('npx', 'npx -y'))).toEqual({
    servers: [{ ...original, args: ['-y', ...args] }],
  });
});
