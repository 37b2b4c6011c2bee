/*
 * Feeds incomplete stored chats through the normalizer and checks what is filled in, dropped or
 * moved, then checks the preview line for small timelines. Two tests pass the result in again, as
 * a repaired chat must come back equal and with nothing left to write.
 */
import { expect, test, vi } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { buildChatPreview } from './chat-preview.ts';
import { normalizeChatForRuntime } from './chat-records.ts';

const selection = { provider: 'codex', model: 'gpt-6.1-sol' } as const;

test('a chat of an early version is completed, made smaller once, and keeps what is unknown', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const stored = {
    title: 'Old',
    timeline: [{ type: 'diff', content: { path: 'a.lua', editedContent: 'x' } }, { type: 'hologram' }, null],
    contextUsage: { usedTokens: 5 },
    diffs: Array.from({ length: 201 }, (_, index) => ({ chatMessageIndex: index > 1 ? 1 : 0 })),
    pathMappings: 'none',
    _future: 1,
    _sidebarPreviewText: 'Old preview',
  };
  const { chat, changed } = normalizeChatForRuntime('chat-1', stored, selection);
  expect(changed).toBe(true);
  // The provider and model come from the selection, a mapping that is no record becomes an empty
  // one, and the unknown field passes through.
  expect(chat).toMatchObject({ id: 'chat-1', title: 'Old', ...selection, pathMappings: {}, _future: 1 });
  expect(chat.timeline).toEqual([expect.objectContaining({ v: 2 }), { type: 'hologram' }]);
  expect(chat.activities).toMatchObject([{ payload: { usedTokens: 5, provider: 'codex' } }]);
  // Entries 0 and 1 belong to message 0 and the other 199 to message 1. Both of message 0 go
  // together.
  expect(chat.diffs).toHaveLength(199);
  // A leftover preview would win over the timeline that is now loaded.
  expect(chat).not.toHaveProperty('_sidebarPreviewText');
  expect(normalizeChatForRuntime('chat-1', { ...chat }, selection)).toEqual({ chat, changed: false });
});

const base = { id: 'i', timestamp: 1 };
const picture = { mime_type: 'image/png', data: '' };

test('a turn that ran when the application ended is told as interrupted, once', () => {
  const timeline: TimelineItem[] = [
    { ...base, type: 'user', content: 'Hello' },
    { ...base, type: 'status', text: 'Editing game.A', finalized: false },
    { ...base, type: 'status', text: 'Setting up Quorvex runtime... 40%', finalized: false },
  ];
  const { chat, changed } = normalizeChatForRuntime('a', { timeline, hasOpenTurn: true }, selection);
  expect(changed).toBe(true);
  // The unfinished edit is closed, the setup progress disappears, and one error is appended with
  // the items' own timestamp.
  expect(chat.timeline).toMatchObject([
    { type: 'user' },
    { text: 'Interrupted: Editing game.A', finalized: true },
    { type: 'error', content: expect.stringContaining('Quorvex closed'), timestamp: 1 },
  ]);
  // The first pass removed the open-turn mark, so no second error is added.
  expect(normalizeChatForRuntime('a', { ...chat }, selection)).toEqual({ chat, changed: false });
});

test('queued prompts of an earlier version, which had no ids, are kept', () => {
  const { chat } = normalizeChatForRuntime('a', { unsentPrompts: ['a gem', 'a coin'] }, selection);
  expect(chat.unsentPrompts?.map(({ text }) => text)).toEqual(['a gem', 'a coin']);
});

test('a steer that still waited in the queue stands in the composer alone, one with pictures in the timeline', () => {
  const steer = (id: string, fields = {}) => ({ ...base, id, type: 'user', content: 'in red', ...fields });
  const timeline = [steer('heard'), steer('waits'), steer('shows', { images: [picture] })];
  const unsentPrompts = ['waits', 'shows'].map((id) => ({ id, text: 'in red' }));
  // The index counts user messages only, so 1 means "waits". Its queued words become the draft's,
  // and the draft is cleared.
  const editDraft = { messageIndex: 1, text: 'in blue' };
  const { chat } = normalizeChatForRuntime('a', { timeline, unsentPrompts, editDraft }, selection);
  // The steer with a picture stays here although its words are queued too.
  expect(chat.timeline).toEqual([timeline[0], timeline[2]]);
  expect([chat.unsentPrompts?.map(({ text }) => text), chat.editDraft]).toEqual([
    ['in blue', 'in red'],
    undefined,
  ]);
});

// No case has a stored preview, so each line comes from the timeline. In the last one the balloon
// takes two UTF-16 units, making 51 in all; a plain cut at 50 would split it, so 49 letters
// remain.
test.each<[string, TimelineItem[]]>([
  ['No messages', []],
  ['Hello', [{ ...base, type: 'user', content: ' Hello\n' }]],
  [
    'No messages',
    [
      { ...base, type: 'user', content: 'Hello' },
      { ...base, type: 'assistant', content: ' ' },
      { ...base, type: 'status', text: 'Working', finalized: true },
    ],
  ],
  ['[Image attached]', [{ ...base, type: 'user', content: '', images: [picture] }]],
  ['[2 images attached]', [{ ...base, type: 'user', content: '', images: [picture, picture] }]],
  ['x'.repeat(49), [{ ...base, type: 'emit', content: `${'x'.repeat(49)}🎈` }]],
])('the preview %j', (preview, timeline) => {
  expect(buildChatPreview({ timeline })).toBe(preview);
});
