/*
 * Checks the way from typed or pasted text to words, key-value maps and server records. Command
 * lines are tested in both directions, since the editor's text must give back the same words.
 * Pasted JSON is tried in several applications' spellings, and then with input that must be
 * refused.
 */
import { expect, test } from 'vitest';
import { formatCommandLine, parseCommandLine, parseKeyValueLines, parseMcpJson } from './parsers.ts';

test.each([
  [`uvx  "my server" ''`, ['uvx', 'my server', '']],
  [`--dir="C:\\My Games"/x 'say "hi"'`, ['--dir=C:\\My Games/x', 'say "hi"']],
  [`run "it's all  the rest `, ['run', "it's all  the rest"]],
  ['  ', []],
])('the line %s has the words %j', (line, words) => expect(parseCommandLine(line)).toEqual(words));

test('a formatted line gives its words back', () => {
  // The word with both kinds of quotes is written as three touching pieces, '"' then "it's" then
  // '"', which parsing joins into one word again.
  const words = ['my tool', '', "it's", '{"a": 1}', `"it's"`, 'C:\\x'];
  const line = formatCommandLine('my tool', words.slice(1));
  expect(line).toBe(`"my tool" "" "it's" '{"a": 1}' '"'"it's"'"' C:\\x`);
  expect(parseCommandLine(line)).toEqual(words);
});

test('lines are split at their first separator; those without a key are passed over', () => {
  // The later "A" replaces the earlier one, and its value keeps the second "=".
  expect(parseKeyValueLines('A=0\r\n=x\nnone\n =y\n A = 1=2 \nB=', '=')).toEqual({ A: '1=2', B: '' });
});

test.each([
  [
    { mcpServers: { A: { command: ['npx', '-y'], args: ['no'], environment: { K: 1 } } } },
    { name: 'a', command: 'npx', args: ['-y'], env: { K: '1' } },
  ],
  [
    { mcp: { a: { type: 'remote', serverUrl: 'https://x.dev', http_headers: { K: 'v' } } } },
    { type: 'http', headers: { K: 'v' } },
  ],
  [
    { command: 'npx', type: 'local', disabled: true },
    { name: 'server', type: 'stdio', enabled: false },
  ],
  [{ servers: [{ url: 'http://x.dev' }, 'no server'] }, { name: '0', type: 'http' }],
  [{ Quorvex: { command: 'x' }, broken: { url: 'x.dev' } }, { name: 'quorvex' }],
])('pasted %j gives %j', (pasted, server) => {
  // The array must match in length, so this also proves that unusable entries beside the good one
  // are left out.
  expect(parseMcpJson(JSON.stringify(pasted))).toMatchObject({ servers: [server] });
});

test.each([
  ['{', "That isn't valid JSON."],
  ['null', 'Paste a JSON object with the server settings.'],
  ['[]', 'Paste a JSON object with the server settings.'],
  ['{"mcpServers":{"a":{}}}', 'No server with a "command" or "url" was found in that JSON.'],
])('pasted %s is refused', (text, error) => expect(parseMcpJson(text)).toEqual({ error }));
