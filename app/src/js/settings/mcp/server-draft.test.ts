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
const STORED = { KEY: PEM, B: ' 2\n', C: '3' };
const command = (env: Record<string, string>): CustomServer => ({
  name: 'a',
  enabled: true,
  type: 'stdio',
  command: 'npx',
  args: [],
  env,
});

test.each([
  ['nothing', (box: string) => box, STORED],
  ['a line more', (box: string) => `N=1\n\n${box}\nM = 2\n# more`, { ...STORED, N: '1', M: '2' }],
  ['a value', (box: string) => box.replace('B=2', 'B=4'), { ...STORED, B: '4' }],
  ['an entry less', () => 'C=3', { KEY: PEM, C: '3' }],
  ['a value of several lines', (box: string) => `${box}\nKEY=new`, { ...STORED, KEY: 'new' }],
])('an edit of %s leaves the other entries their stored values', (_, change, expected) => {
  expect(edit(command(STORED), 'env', change)).toEqual({ servers: [command(expected)] });
});

test('the box shows no value of several lines, and refuses to cut one that is pasted', () => {
  expect(draftOf({ original: command(STORED) }).env).toBe('B=2\nC=3');
  expect(edit(command(STORED), 'env', () => `KEY=${PEM}`)).toEqual({
    error: '"--END" has no name. Each entry is one line, like KEY=value.',
  });
});

test('headers keep theirs too', () => {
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
