import { beforeEach, expect, test, vi } from 'vitest';
import type { Chat } from '../core/records.ts';
import { createTestChat, createTestHub, type TestHub } from '../testing/test-hub.ts';

let hub: TestHub;
let chat: Chat;

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  chat = createTestChat({ provider: 'codex' });
  hub = createTestHub({ chats: [chat] });
  hub.updateModelSelection({ provider: 'codex', model: 'gpt-6.1-sol' });
});

test('an empty Codex chat is prewarmed once on each connection', () => {
  hub.updateModelSelection({ useQuorvexCredits: true });
  expect(hub.maybePrewarmActiveCodexSession()).toBe(true);
  expect(hub.prewarmCodexSession(chat)).toBe(false);
  expect(hub.frames).toEqual([
    {
      type: 'prewarm',
      session_id: 'chat-1',
      provider: 'codex',
      api_key: 'test-key',
      model: 'gpt-6.1-sol',
      message_index: 1,
      use_quorvex_credits: true,
      bring_your_own_ai_subscription: false,
      quorvex_credit_route_priority: 'economy',
      codex_playtest_subagent_model: 'gpt-5.6-terra',
      sourcecontrol_state: {},
    },
  ]);
  hub.prewarmedChatIds.clear();
  expect(hub.prewarmCodexSession(chat)).toBe(true);
});

test.each<[string, (hub: TestHub, chat: Chat) => void]>([
  ['an item', (_hub, { timeline }) => timeline?.push({ type: 'user', content: '', id: '1', timestamp: 1 })],
  ['a thread', (_hub, chat) => Object.assign(chat, { codexThreadId: 't' })],
  ['another provider', (_hub, chat) => Object.assign(chat, { provider: 'claude' })],
  [
    'a file that is not read yet',
    (_hub, chat) => Object.assign(chat, { _storageState: 'stub', timeline: null }),
  ],
  ['a composer on Claude', (hub) => hub.updateModelSelection({ provider: 'claude' })],
  ['no account key', (hub) => Object.assign(hub, { apiKey: '' })],
  ['no connection', (hub) => Reflect.set(hub.wsManager, 'state', 'backoff')],
])('a chat with %s is not prewarmed', (_name, arrange) => {
  arrange(hub, chat);
  expect(hub.prewarmCodexSession(chat)).toBe(false);
  expect(hub.frames).toEqual([]);
});

test('presence goes out when it has changed', () => {
  hub.maybeSendDiscordPresence();
  hub.maybeSendDiscordPresence();
  expect(hub.frames).toEqual([
    {
      type: 'discord_presence',
      discord_rpc_enabled: true,
      provider: 'codex',
      model: 'gpt-6.1-sol',
      model_label: 'gpt-6.1-sol',
    },
  ]);
});

test.each([
  ['knows them', true, false, 1],
  ['is older', false, false, 0],
  ['was replaced while it was asked', true, true, 0],
])('MCP servers go to a helper that %s: %o', async (_name, success, reconnects, frames) => {
  hub.setupFlow.getHelperSetup = async () => {
    if (reconnects) Reflect.set(hub.wsManager, 'ws', {});
    return { success };
  };
  await hub.sendMcpServersPreference();
  expect(hub.frames).toHaveLength(frames);
});

test('a helper that is too busy to answer at first gets the MCP servers all the same', async () => {
  vi.useFakeTimers();
  hub.setupFlow.getHelperSetup = vi
    .fn<typeof hub.setupFlow.getHelperSetup>()
    .mockRejectedValueOnce(new Error('Failed to fetch'))
    .mockResolvedValueOnce({ success: false, httpStatus: 502 })
    .mockResolvedValue({ success: true });
  const sending = hub.sendMcpServersPreference();
  await vi.runAllTimersAsync();
  await sending;
  expect(hub.frames).toHaveLength(1);
  vi.useRealTimers();
});
