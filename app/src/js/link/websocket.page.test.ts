/*
 * Drives the connection manager through opens, drops and retries with fake sockets, a fake clock
 * and a stubbed hub. Stubbed hub methods and the socket's send write into one list, steps, which
 * shows what happened in which order. Each test starts with a first socket that is not yet open,
 * and moves on by calling open or fail on FakeSocket.last. The store is the real shared one, so
 * tests that start turns in it clear them at the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Hub } from '../core/hub.ts';
import { store } from '../core/state-store.ts';
import { el } from '../ui/dom.ts';
import { WebSocketManager } from './websocket.ts';

/** Sockets that open and close when the test says so. */
class FakeSocket {
  /**
   * The manager compares readyState with WebSocket.OPEN, which is this field once the class
   * replaces the global.
   */
  static readonly OPEN = 1;
  static last: FakeSocket;
  readyState = 0;
  onopen: (() => void) | null = null;
  onclose: (() => void) | null = null;
  onerror: (() => void) | null = null;

  constructor() {
    FakeSocket.last = this;
  }
  open() {
    // Set before the handler runs, since onOpen sends the key at once and the manager's send
    // refuses any state but OPEN.
    this.readyState = 1;
    this.onopen?.();
  }
  fail() {
    this.readyState = 3;
    this.onerror?.();
    this.onclose?.();
  }
  close() {
    this.readyState = 3;
  }
  send(text: string) {
    steps.push(JSON.parse(text).type);
  }
}

let link: WebSocketManager;
let steps: string[];
let finishBriefing: () => void;
let accountKey: string;
const emit = vi.fn();

function step<Result>(name: string, result?: Result) {
  return (argument?: unknown) => {
    // Keeps the first argument only if it is a string: abandonTurn('chat-1', 'disconnected')
    // becomes 'abandon chat-1'.
    steps.push(typeof argument === 'string' ? `${name} ${argument}` : name);
    return result;
  };
}

/** Delays of the retries so far. */
function delays(): number[] {
  const lines = vi.mocked(console.log).mock.calls.map(([line]) => JSON.parse(line));
  return lines.filter(({ event }) => event === 'ws_reconnect_scheduled').map((line) => line.delay_ms);
}

const modal = () => document.getElementById('connection-error-modal');
const restartStep = () => document.getElementById('connection-restart-step');

async function failTimes(count: number): Promise<void> {
  for (let done = 0; done < count; done += 1) {
    FakeSocket.last.fail();
    // Fires the retry that the failure scheduled, so each round ends with a new socket in
    // FakeSocket.last that is still connecting.
    await vi.runOnlyPendingTimersAsync();
  }
}

beforeEach(async () => {
  vi.useFakeTimers();
  // Takes the jitter out of the delays: floor(0 * 150) is 0.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.stubGlobal('WebSocket', FakeSocket);
  steps = [];
  accountKey = 'qvx_key';
  emit.mockReset();
  document.body.append(
    el(
      'div',
      { id: 'connection-error-modal', class: 'hidden' },
      el('p', { id: 'connection-restart-step', class: 'hidden' }),
      el('button', { id: 'btn-connection-retry' }, el('span', { class: 'retry-text' }, 'Retry')),
    ),
  );
  const hub = {
    store,
    // The helper isn't on this machine, so nobody is asked for a token.
    wsUrl: 'ws://helper.example/ws',
    prewarmedChatIds: new Set(['chat-1']),
    aiProviderAnalytics: { emit },
    messageSender: {
      isAwaitingRuntime: (chatId: string) => chatId === 'chat-3',
      abandonTurn: step('abandon'),
      resetStopStateForReconnect: step('stops', ['chat-2']),
      processNextQueued: step('next'),
      releaseOverdueQueues: step('overdue'),
    },
    planModeManager: { handleReconnect: step('lost answers') },
    skillsManager: { onHelperConnected: step('skills') },
    settings: { onHelperConnected: () => {} },
    messageRenderer: { onHelperConnected: step('files') },
    projectManager: { syncManager: { retryFailedSave: step('save') } },
    getEffectiveApiKey: () => accountKey,
    captureModalFocus: vi.fn(),
    restoreFocusAfterModal: vi.fn(),
    isPlaytestActive: () => true,
    clearPlaytestState: step('playtest'),
    sendDiscordPresence: step('presence'),
    sendAddQuorvexMCPServerPreference: step('add-mcp'),
    sendRenderStylePreference: step('style'),
    sendMcpServersPreference() {
      steps.push('mcp');
      // Stays pending until the test calls finishBriefing, which belongs to the latest connection.
      return new Promise<void>((resolve) => (finishBriefing = resolve));
    },
    maybePrewarmActiveCodexSession: step('prewarm'),
  };
  link = new WebSocketManager(hub as unknown as Hub);
  link.connect();
  // Lets the awaits before the socket is made finish, so that FakeSocket.last belongs to this
  // test.
  await vi.advanceTimersByTimeAsync(0);
});

afterEach(() => {
  link.stop();
  document.body.replaceChildren();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a missing helper is tried ever more rarely, and reported once', async () => {
  await failTimes(2);
  expect(modal()?.className).toBe('hidden');
  await failTimes(6);
  // The delay is 300 * 2 ** (attempt - 1): the sixth gives 9600, the seventh would give 19,200 and
  // is capped at 10,000.
  expect(delays()).toEqual([300, 600, 1200, 2400, 4800, 9600, 10_000, 10_000]);
  expect(modal()?.className).toBe('');
  expect(emit).toHaveBeenCalledOnce();
  expect(emit).toHaveBeenCalledWith(
    expect.objectContaining({ reason: 'modal_shown', duration_ms: 3, threshold_ms: 0 }),
  );
});

test('the turns of a helper that stays away end before the user is asked to restart', async () => {
  FakeSocket.last.open();
  store.startProcessing('chat-1');
  store.startProcessing('chat-3');
  steps = [];
  // Opening set the attempts to 0, so the drop and two failed retries bring them only to 2; the
  // fourth failure comes at 3, the limit for the dialog.
  await failTimes(3);
  const beforeModal = [...steps];
  await failTimes(1);
  store.clearAllProcessing();
  expect([beforeModal, modal()?.className, steps]).toEqual([[], '', ['abandon chat-1']]);
});

test('after a drop the first two retries come equally soon', async () => {
  FakeSocket.last.open();
  await failTimes(3);
  // The drop counts as attempt 0 and the first retry as 1; the exponent is 0 for both, so 300 ms
  // is used twice.
  expect(delays()).toEqual([300, 300, 600]);
});

test('a Retry that fails asks for a restart, until a connection opens', async () => {
  await failTimes(3);
  link.forceReconnect();
  await vi.advanceTimersByTimeAsync(0);
  expect(restartStep()?.className).toBe('hidden');
  await failTimes(1);
  expect(restartStep()?.className).toBe('');
  expect(delays().at(-1)).toBe(300);

  FakeSocket.last.open();
  expect([modal()?.className, restartStep()?.className]).toEqual(['hidden', 'hidden']);
  await failTimes(4);
  expect(emit).toHaveBeenLastCalledWith(expect.objectContaining({ reason: 'modal_shown_after_retry' }));
});

test('a helper hears of a missing key only if there was one before', async () => {
  accountKey = '';
  const reconnect = async () => {
    steps = [];
    await failTimes(1);
    FakeSocket.last.open();
    return steps.includes('set_api_key');
  };
  FakeSocket.last.open();
  expect(await reconnect()).toBe(false);
  accountKey = 'qvx_key';
  link.announceKey();
  // The manager remembers that a key was announced, so the empty one is now sent to replace it.
  accountKey = '';
  expect(await reconnect()).toBe(true);
});

test('a new connection ends the turns of the last one, then tells the helper what it must know', async () => {
  store.startProcessing('chat-1');
  store.startProcessing('chat-3');
  FakeSocket.last.open();
  expect(steps).toEqual([
    'stops',
    'abandon chat-1',
    'playtest reconnect',
    'set_api_key',
    'presence',
    'add-mcp',
    'style',
    'mcp',
    'skills',
    'files',
    'prewarm',
    'save',
  ]);
  // Turns need the MCP servers too.
  steps = [];
  // Still below the 5000 ms briefing limit, after which the prompts would leave without waiting
  // further.
  await vi.advanceTimersByTimeAsync(1000);
  expect(steps).toEqual([]);
  finishBriefing();
  await vi.advanceTimersByTimeAsync(0);
  expect([steps, link.takesPrompts, link.isStarting]).toEqual([
    ['lost answers', 'next chat-2', 'overdue'],
    true,
    false,
  ]);
  // The stubbed abandonTurn only records, so both chats are still in the store.
  store.clearAllProcessing();
});

test('prompts wait for the first connection until its error dialog, and for each briefing', async () => {
  await failTimes(2);
  expect(link.isStarting).toBe(true);
  await failTimes(1);
  expect(link.isStarting).toBe(false);
  FakeSocket.last.open();
  expect(link.isStarting).toBe(true);
  finishBriefing();
  await vi.advanceTimersByTimeAsync(0);
  expect(link.isStarting).toBe(false);
  // Once a briefing has been finished, a drop no longer counts as starting, and the new socket
  // takes no prompts before its own briefing.
  await failTimes(1);
  expect([link.isStarting, link.takesPrompts]).toEqual([false, false]);
});
