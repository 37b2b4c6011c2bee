import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DiffLine } from '../../core/records.ts';
import { createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { getFirstChangeRange } from './diff-card.ts';
import { DiffPreview } from './diff-preview.ts';

let hub: TestHub;
let preview: DiffPreview;
const request = vi.fn<typeof fetch>();

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('fetch', request.mockReset());
  hub = createTestHub();
  preview = new DiffPreview(hub);
});

afterEach(() => {
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** `=10` is an unchanged line, `+` and `-` are changes, `~` a gap. */
function linesOf(text: string): DiffLine[] {
  const types = { '=': 'context', '+': 'added', '-': 'removed', '~': 'separator' } as const;
  return text.split(' ').map((line) => {
    const mark = line.charAt(0) as keyof typeof types;
    return { type: types[mark], lineNum: Number(line.slice(1)), content: `local x${line.slice(1)}` };
  });
}

test.each([
  ['=10 -11 -12 =11', { start: 10, end: 10 }],
  ['=11 +12 +13 -12 +15 ~ +30', { start: 12, end: 15 }],
  ['-1 =1', { start: 1, end: 1 }],
  ['+0 +0', null],
  ['=1 ~', null],
])('%s first changes %j', (lines, range) => {
  expect(getFirstChangeRange(linesOf(lines))).toEqual(range);
});

test('a card opens its lines when asked, and its script in Studio at the change', async () => {
  request.mockResolvedValue(Response.json({ success: true }));
  const diff = [...linesOf('=4 +5'), ...Array.from({ length: 400 }, () => linesOf('=9')).flat()];
  const path = `game.${'<b>'.repeat(20)}`;
  const card = preview.renderMessage({ content: JSON.stringify({ path, diff }) }, false);
  document.body.append(card);
  expect(card.querySelector('.diff-row, b')).toBeNull();
  expect(card.querySelector('.inline-diff-filename')?.textContent).toHaveLength(45);
  card.querySelector<HTMLElement>('.inline-diff-toggle')?.click();
  const rows = () => [...card.querySelectorAll('.diff-code')];
  // The others of a long script follow in slices.
  expect(rows().length, 'the lines that fit into the window').toBeLessThan(window.innerHeight / 20 + 1);
  expect(rows()).not.toHaveLength(0);
  await expect.poll(rows).toHaveLength(402);
  expect(rows().filter((row) => row.querySelector('.hljs-keyword'))).toHaveLength(300);

  card.querySelector<HTMLElement>('.inline-diff-open-studio')?.click();
  await vi.waitFor(() => expect(request).toHaveBeenCalled());
  const [address, init] = request.mock.calls[0] ?? [];
  expect(String(address)).toMatch(/\/open-script$/);
  expect(JSON.parse(String(init?.body))).toEqual({ path, api_key: 'test-key', start_line: 5, end_line: 5 });
});

test('the head of a card names the script, leads to it, and counts its lines', () => {
  const card = preview.renderMessage({ content: JSON.stringify({ diff: linesOf('+1 +2 -2') }) }, false);
  expect(card.querySelector('.card-head')?.textContent).toBe('Script.luaOpen in Studio+2-1');
  expect(card.querySelector('.card-head button:last-child')?.className).toContain('inline-diff-toggle');
});

test.each([
  [Response.json({ success: true }), true],
  [Response.json({ success: false, error: 'no such script' }), false],
  [Response.json({}), false],
  [new Response('', { status: 502 }), false],
  [new Response('<html>'), false],
])('a script is restored only when the service says so', async (response, restored) => {
  request.mockResolvedValue(response);
  expect(await preview.restoreScriptViaEdge('game.A', 'return 1')).toBe(restored);
  // The address holds the key.
  const logged = JSON.stringify([vi.mocked(console.error).mock.calls, vi.mocked(console.log).mock.calls]);
  expect(logged).not.toContain('test-key');
});
