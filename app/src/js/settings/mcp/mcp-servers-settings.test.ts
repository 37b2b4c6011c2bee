/*
 * Pins down how raw records become usable MCP servers: the form of names, the choice between
 * vault, HTTP and command, and the limits of the list. Unusable records are expected to give null,
 * not to throw.
 */
import { expect, test } from 'vitest';
import { normalizeMcpServer, normalizeMcpServers, normalizeServerName } from './mcp-servers-settings.ts';

// In the last case the name is cut at 32 characters, which leaves 31 letters and an underscore;
// that underscore has to go as well.
test.each([
  ['My Server!', 'my_server'],
  ['__a__b__', 'a_b'],
  ['café', 'caf'],
  ['!?', ''],
  [`${'a'.repeat(31)} b`, 'a'.repeat(31)],
])('the name %s becomes %s', (name, normal) => expect(normalizeServerName(name)).toBe(normal));

test.each([
  [
    { preset: 'Obsidian', vault_path: ' /vault ', read_only: 1 },
    { name: 'obsidian', enabled: true, preset: 'obsidian', vault_path: '/vault', read_only: false },
  ],
  [{ preset: 'obsidian', name: 'notes' }, null],
  [
    { name: 'a', url: 'HTTPS://x.dev', headers: { ' Key ': 1, 'b=c': 'x', d: null } },
    { name: 'a', enabled: true, type: 'http', url: 'HTTPS://x.dev', headers: { Key: '1' } },
  ],
  [{ name: 'a', type: 'sse', url: 'x.dev' }, null],
  [
    { name: 'a', enabled: false, url: 'https://x.dev', command: ' npx ', args: ['', 7], env: ['x'] },
    { name: 'a', enabled: false, type: 'stdio', command: 'npx', args: ['', '7'] },
  ],
  [{ name: 'Quorvex-Harness', command: 'npx' }, null],
  ['npx', null],
])('%o is read as %o', (value, server) => expect(normalizeMcpServer(value)).toEqual(server));

test('the first server of a name counts, and no more than twenty', () => {
  // "S0" becomes "s0" and takes the first place, so the generated s0 is passed over and s1 to s19
  // fill the other nineteen.
  const servers = Array.from({ length: 25 }, (_, n) => ({ name: `s${n}`, command: 'x' }));
  const kept = normalizeMcpServers([{ name: 'S0', command: 'first' }, null, ...servers]);
  expect(kept).toHaveLength(20);
  expect(kept[0]).toMatchObject({ name: 's0', command: 'first' });
  expect(kept[19]?.name).toBe('s19');
});
