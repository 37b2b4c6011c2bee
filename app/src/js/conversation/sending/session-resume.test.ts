/*
 * Checks both halves of session handling: which resume fields a turn sends, and which stored
 * sessions it clears. Each row of the first table lays its chat and request changes over a default
 * turn on Claude with nothing changed, so a row names only what differs. The second table starts
 * from a chat that holds a session of both providers.
 */
import { expect, test } from 'vitest';
import type { Chat } from '../../core/records.ts';
import { createTestChat } from '../../testing/test-hub.ts';
import { dropOutdatedSessions, type ResumeRequest, resumeSession } from './session-resume.ts';

const claude = { claudeSessionId: 's', turnCheckpoints: { a: 1 }, hasHistory: true };
/**
 * The thread was made on the own key, so it matches a request whose useQuorvexCredits is false.
 */
const codex = { codexThreadId: 't', codexThreadCredits: false, hasHistory: true };
const onCodex = { provider: 'codex', historyProvider: 'codex' } as const;
const managed = { ...onCodex, useQuorvexCredits: true };
/**
 * With codexThreadCredits null, the route is read from the latest reply that carries a boolean
 * flag, here true.
 */
const paidReply = { type: 'assistant', content: '', id: '1', timestamp: 1, useQuorvexCredits: true } as const;

test.each<[string, Partial<Chat>, Partial<ResumeRequest>, object]>([
  ['Claude goes on', claude, {}, { claude_session_id: 's', turn_checkpoints: { a: 1 }, has_history: true }],
  ['Claude without a session', { hasHistory: true }, {}, { turn_checkpoints: {}, has_history: false }],
  ['Claude after another provider', claude, { historyProvider: 'codex' }, { has_history: false }],
  ['Codex goes on', codex, onCodex, { codex_thread_id: 't', has_history: true }],
  ['another model of Codex', codex, { ...onCodex, historyModel: 'other' }, { has_history: false }],
  ['a thread of the own key on the managed route', codex, managed, { has_history: false }],
  [
    'a thread whose route only its replies tell',
    { ...codex, codexThreadCredits: null, timeline: [paidReply] },
    managed,
    { codex_thread_id: 't', has_history: true },
  ],
  [
    'a thread whose route nothing tells',
    { ...codex, codexThreadCredits: null },
    managed,
    { codex_thread_id: 't', has_history: true },
  ],
  [
    'the own model',
    { ...claude, ...codex },
    { provider: 'quorvex', historyProvider: 'quorvex' },
    { has_history: false },
  ],
])('%s', (_name, chat, request, fields) => {
  const resumed = resumeSession(createTestChat(chat), {
    provider: 'claude',
    model: 'm',
    useQuorvexCredits: false,
    historyProvider: 'claude',
    historyModel: 'm',
    providerChanged: false,
    modelChanged: false,
    ...request,
  });
  // The round trip through JSON drops undefined fields: without a Claude session,
  // claude_session_id vanishes instead of failing the comparison.
  expect(JSON.parse(JSON.stringify(resumed))).toEqual(fields);
});

test.each([
  ['claude', false, ['s', null]],
  ['claude', true, [null, null]],
  ['codex', false, [null, 't']],
  ['quorvex', false, [null, null]],
] as const)('a turn on %s (provider changed: %s) leaves the sessions %o', (provider, changed, sessions) => {
  const chat = createTestChat({ ...claude, ...codex });
  dropOutdatedSessions(chat, provider, changed);
  expect([chat.claudeSessionId, chat.codexThreadId]).toEqual(sessions);
  // History outlives the turn only while one session is left; when both are null it must be false.
  expect(chat.hasHistory).toBe(sessions.some((session) => session !== null));
});
