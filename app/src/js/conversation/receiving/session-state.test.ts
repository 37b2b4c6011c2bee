/*
 * Checks which session fields a turn's last frame changes and whether the known usage is dropped.
 * Each row lays its chat fields, frame fields and turn facts over defaults, runs readSessionUpdate
 * once and compares the changes and the flag. Since the whole changes object is compared, a row
 * also fails when a field is changed that it doesn't list.
 */
import { expect, test } from 'vitest';
import type { Chat } from '../../core/records.ts';
import { createTestChat } from '../../testing/test-hub.ts';
import { readSessionUpdate, type TurnFacts } from './session-state.ts';

/**
 * The credits flag starts as false, so a row with managedRoute true shows whether the route was
 * written: thread 'u' turns it to true, the stored 't' leaves it out.
 */
const thread = { codexThreadId: 't', codexThreadCredits: false, hasHistory: true };
/**
 * One item puts the compacted boundary at 1, the length of the timeline.
 */
const items = [{ type: 'user', content: '', id: '1', timestamp: 1 }] as const;
/**
 * Holds only what every lost thread clears; rows add hasHistory and the boundary where those
 * change too.
 */
const reset = { codexThreadId: null, codexThreadCredits: null };

test.each<[string, Partial<Chat>, object, Partial<TurnFacts>, object | null, boolean]>([
  ['nothing of the session', thread, {}, {}, null, false],
  [
    'a Claude session without checkpoints',
    { turnCheckpoints: { a: 1 } },
    { claude_session_id: 's' },
    { provider: 'claude' },
    { claudeSessionId: 's', turnCheckpoints: {} },
    false,
  ],
  [
    'the stored thread again',
    thread,
    { codex_thread_id: 't' },
    { managedRoute: true },
    { codexThreadId: 't' },
    false,
  ],
  [
    'a new thread',
    thread,
    { codex_thread_id: 'u', has_history: true },
    { managedRoute: true },
    { codexThreadId: 'u', codexThreadCredits: true, hasHistory: true },
    false,
  ],
  ['a thread that is gone', thread, { codex_thread_id: null }, {}, reset, true],
  ['no history, no thread', thread, { has_history: false }, {}, { ...reset, hasHistory: false }, true],
  [
    'a compact that this page asked for',
    { ...thread, timeline: [...items] },
    {},
    { compacted: true },
    { ...reset, hasHistory: false, codexCompactedTimelineIndex: 1 },
    true,
  ],
  [
    'a reset that ends with the old thread id anew',
    thread,
    { context_reset: true, codex_thread_id: 't', has_history: true },
    { managedRoute: true },
    { codexThreadId: 't', codexThreadCredits: true, hasHistory: true, codexCompactedTimelineIndex: 0 },
    true,
  ],
  [
    'a reset on Claude',
    thread,
    { context_reset: true },
    { provider: 'claude', compacted: true },
    null,
    false,
  ],
])('%s', (_name, chat, frame, turn, changes, clearsUsage) => {
  const update = readSessionUpdate(
    createTestChat(chat),
    { type: 'done', ...frame },
    { provider: 'codex', compacted: false, managedRoute: null, ...turn },
  );
  expect(update.changes).toEqual(changes);
  expect(update.clearsUsage).toBe(clearsUsage);
});
