import { expect, test } from 'vitest';
import { computeComparablePluginHash, hashInstalledPlugin, injectInitialPluginKey } from './plugin-source.ts';

const statement = (key: string) =>
  `if not plugin:GetSetting("Quorvex_Identifier") then plugin:SetSetting("Quorvex_Identifier", "${key}") end `;

test.each([
  ['in front', 'local a = 1', `${statement('qvx_1')}local a = 1`],
  ['behind a first comment', '--[[ About\n]]\nlocal a', `--[[ About\n]]${statement('qvx_1')}\nlocal a`],
  ['in front of a comment without end', '--[[ About', `${statement('qvx_1')}--[[ About`],
  [
    'in place of another one',
    `local a\n${statement('o\\"ld')}\n\nlocal b`,
    `local a\n${statement('qvx_1')}local b`,
  ],
  [
    'in place of a bare one',
    'plugin:SetSetting("Quorvex_Identifier", "")\nlocal b',
    `${statement('qvx_1')}local b`,
  ],
  [
    'not at all beside a computed value',
    'plugin:SetSetting("Quorvex_Identifier", key)',
    'plugin:SetSetting("Quorvex_Identifier", key)',
  ],
])('the key stands %s, and the installed copy counts as the release', (_, source, installed) => {
  expect(injectInitialPluginKey(source, ' qvx_1 ')).toBe(installed);
  const released = computeComparablePluginHash(source);
  expect(hashInstalledPlugin(installed, released)).toBe(released);
});

test.each(['\n\nlocal a', '  local a', '--[[ About ]]\n\nlocal a'])(
  'white space of the release next to the key is no difference: %j',
  (source) => {
    const released = computeComparablePluginHash(source);
    expect(hashInstalledPlugin(injectInitialPluginKey(source, 'qvx_1'), released)).toBe(released);
    expect(hashInstalledPlugin(injectInitialPluginKey(`${source}2`, 'qvx_1'), released)).not.toBe(released);
  },
);

test.each([
  ["$& $1 $'", "$& $1 $'"],
  ['a"b\\c', 'a\\"b\\\\c'],
  ['a\r\nb', 'a\\r\\nb'],
])('key %j arrives unchanged', (key, written) => {
  for (const source of ['local a', `${statement('old')}local a`]) {
    expect(injectInitialPluginKey(source, key)).toBe(`${statement(written)}local a`);
  }
});
