/** What the site hears of turns that the real sender and handler run. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTurnKit, type TurnKit } from '../../testing/turn-kit.ts';
import { el } from '../../ui/dom.ts';
import { AiProviderAnalytics } from './ai-provider-analytics.ts';
import { TtfwAnalytics } from './ttfw-analytics.ts';

vi.mock('../../setup/sign-in/api-validation.ts', () => ({ isKeyRefused: () => false }));

type Report = Record<string, unknown>;

let kit: TurnKit;
let posted: Report[];
let isSiteDown: boolean;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  posted = [];
  isSiteDown = false;
  vi.stubGlobal('fetch', async (_url: string, { body }: { body: string }) => {
    posted.push(JSON.parse(body));
    return { ok: !isSiteDown, status: 503, text: async () => '' };
  });
  kit = createTurnKit();
  kit.hub.aiProviderAnalytics = new AiProviderAnalytics(kit.hub);
  kit.hub.ttfwAnalytics = new TtfwAnalytics(kit.hub);
});

afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const ofType = (type: string) => posted.filter(({ event_type }) => event_type === type);
const writes = () => posted.filter((report) => 'ttfw_ms' in report);
const say = (text: string) => kit.receive('agent_text', { content: { text } });
const hint = (label: string) => kit.receive('working_hint', { content: { label } });

test('a turn reports its start and its first output, which the first bare "Thinking" is not', async () => {
  kit.hub.messageRenderer.hasStreamingThinking = () => false;
  kit.send();
  hint('Thinking');
  await pass(400);
  hint('Thinking');
  say('built');
  const turn = { chat_id: 'a', turn_id: 'a:1:submit:1000000', provider: 'claude', route_priority: 'byo' };
  expect(posted).toMatchObject([
    { ...turn, event_id: 'a:1:submit:1000000:turn_started:desktop_turn_start', client: { ui_build: 'dev' } },
    {
      ...turn,
      event_type: 'first_output',
      reason: 'working_hint',
      duration_ms: 400,
      source_mode: 'sourcecontrol',
    },
  ]);
});

test('a steer is measured by itself, and names no folder of the project that is active by then', async () => {
  kit.send();
  say('on it');
  await pass(1000);
  kit.hub.projectDir = '/of/another/account';
  document.body.append(el('textarea', { id: 'input-message' }, 'hurry'));
  kit.hub.messageSender.send({ mode: 'steer' });
  await pass(250);
  say('hurrying');
  expect(ofType('first_output')[1]).toMatchObject({
    turn_id: 'a:steer:steer-1',
    duration_ms: 250,
    project_dir: null,
  });
});

test('a first output and a first write that the site missed are reported at the next one', async () => {
  kit.send();
  isSiteDown = true;
  kit.receive('script_diff');
  await pass(1000);
  isSiteDown = false;
  kit.receive('script_diff', { isFileSync: true });
  await pass(1000);
  kit.receive('script_diff');
  expect(ofType('first_output').map(({ duration_ms }) => duration_ms)).toEqual([0, 0, 0, 1000]);
  expect(writes()).toMatchObject([
    { turn_id: 'a:1:1000000', ttfw_ms: 0, source_mode: 'sourcecontrol' },
    { ttfw_ms: 1000, source_mode: 'filesync' },
  ]);
});

test('what comes after the end of a turn is not measured', () => {
  kit.send();
  kit.receive('done');
  kit.receive('script_diff');
  expect(posted).toMatchObject([{ event_type: 'turn_started' }]);
});

test('an error is the failed turn’s, not that of the prompt that it releases', () => {
  kit.send();
  kit.hub.messageSender.queueMessageForChat('a', { content: 'next', images: [] });
  kit.receive('error', { error: 'Stream disconnected before completion' });
  expect(posted.map(({ event_type, turn_id }) => `${event_type} ${turn_id}`)).toEqual([
    'turn_started a:1:submit:1000000',
    'first_output a:1:submit:1000000',
    'provider_fail a:1:submit:1000000',
    'turn_started a:2:submit:1000000',
  ]);
});

test('a turn that can’t leave has an error for its first output', () => {
  Reflect.set(kit.hub.wsManager, 'state', 'backoff');
  kit.send();
  expect(ofType('first_output')).toMatchObject([{ reason: 'error' }]);
});

test.each([
  [
    'emit',
    { content: { message: 'stream closed before response.completed' } },
    'stream_disconnect',
    'stream_closed_before_completion',
  ],
  ['error', { error: 'economy_route_failed' }, 'route_failure_message', 'standard_route_unavailable'],
  [
    'agent_text',
    { content: { text: 'agent_loop_degenerated' } },
    'degeneration_guard',
    'agent_loop_degenerated',
  ],
  [
    'error',
    { error: 'No conversation found with session ID 7' },
    'claude_session',
    'claude_session_not_found',
  ],
  ['claude_session_notice', { content: { reason: 'not_saved' } }, 'claude_session', 'not_saved'],
  [
    'dead_air',
    { content: { open_items: 1, awaiting_stream_retry: true } },
    'dead_air_watchdog',
    'dead_air_open_item',
  ],
  ['dead_air', { content: { awaiting_stream_retry: true } }, 'dead_air_watchdog', 'dead_air_after_retry'],
  ['dead_air', { content: 'no JSON' }, 'dead_air_watchdog', 'dead_air'],
] as const)('%s %j is reported once, from %s as %s', (type, fields, source, reason) => {
  kit.send();
  kit.receive(type, fields);
  if (type !== 'error') kit.receive(type, fields);
  expect(ofType('provider_fail')).toMatchObject([{ source, reason, turn_id: 'a:1:submit:1000000' }]);
});

test('a silence is reported with known words and numbers only, also for a turn that began before the page', () => {
  const diagnostics = {
    last_method: 'free text',
    last_item_type: 'plan',
    last_item_age_ms: -1,
    prompt: 'secret',
  };
  kit.receive('dead_air', { content: { budget_ms: 9000, silence_ms: 9100.4, open_items: 3e9, diagnostics } });
  expect(posted).toMatchObject([
    { turn_id: 'a:1000000', duration_ms: 9100, threshold_ms: 9000, source_mode: null },
  ]);
  expect(posted[0]?.diagnostics).toEqual({
    schema_version: 1,
    last_method: 'unknown',
    last_item_type: 'plan',
    budget_ms: 9000,
    silence_ms: 9100,
    open_items: 2_147_483_647,
    awaiting_stream_retry: false,
  });
});

test.each([
  [119_999, false, 0],
  [120_000, false, 1],
  [120_000, true, 0],
])('a stop after %i ms, a hint seen: %s, is %i failures', async (ms, hasHint, failures) => {
  kit.hub.messageRenderer.hasStreamingThinking = () => false;
  kit.send();
  if (hasHint) hint('Thinking');
  await pass(ms);
  kit.hub.messageSender.stopInference();
  expect(ofType('provider_fail')).toHaveLength(failures);
});

test.each([
  ['x'.repeat(600), 'x'.repeat(600)],
  ['x'.repeat(700), `${'x'.repeat(599)}...`],
  ['POST /restore-script/test-key\n failed', 'POST /restore-script/[redacted] failed'],
  [`${'x'.repeat(594)} qvx_${'1'.repeat(40)}`, `${'x'.repeat(594)} [red...`],
  [`sk-ant-${'a'.repeat(30)}, Bearer ${'b.'.repeat(20)}`, '[redacted], Bearer [redacted]'],
])('an error text is cut, and holds no key (%#)', (errorText, reported) => {
  kit.hub.aiProviderAnalytics.trackProviderFail({ chatId: 'a', source: 'any', reason: 'any', errorText });
  expect(posted[0]?.error_text).toBe(reported);
});

test('a report names no credential of the user’s MCP servers, wherever it stands', () => {
  const servers = [
    {
      name: 'a',
      enabled: true,
      type: 'http',
      url: 'https://a.dev/mcp?apiKey=in-the-url',
      headers: { 'X-Key': 'in-a-header' },
    },
    {
      name: 'b',
      enabled: true,
      type: 'stdio',
      command: 'npx',
      args: ['server-b', '--token', 'in-an-argument'],
      env: { B: 'in-the-env' },
    },
  ];
  localStorage.setItem('quorvex_mcp_servers', JSON.stringify(servers));
  const errorText = 'server-b: in-the-url, in-a-header, in-an-argument, in-the-env';
  kit.hub.aiProviderAnalytics.trackProviderFail({ chatId: 'a', source: 'any', reason: 'any', errorText });
  expect(posted[0]?.error_text).toBe('server-b: [redacted], [redacted], [redacted], [redacted]');
});
