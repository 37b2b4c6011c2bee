/*
 * Runs the notification manager against a test hub, with fake classes in place of the browser's
 * notifications and sound, and checks what a user gets when a turn ends. Each test starts from the
 * same state: one untitled chat `a`, a focused and visible window, and permission granted. It then
 * changes the window or a setting, announces the end of a turn through `end`, and reads the two
 * records that the fakes keep, `shown` and `chimes`. Timers are fake, so the chime's wait and a
 * notification's ten seconds pass only when a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TurnEndReason } from '../../core/turn-events.ts';
import { createTestChat, createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { TaskNotificationManager } from './task-notification-manager.ts';

let hub: TestHub;
let notices: TaskNotificationManager;
let shown: FakeNotification[];
let chimes: number;

class FakeNotification extends EventTarget {
  static permission = 'granted';
  static requestPermission = async () => 'granted';
  isClosed = false;

  constructor(
    readonly title: string,
    readonly options: NotificationOptions,
  ) {
    super();
    shown.push(this);
  }

  close(): void {
    this.isClosed = true;
  }
}

/** Sound as it is before the user's first click: it never begins to play. */
class BlockedAudioContext {
  readonly state = 'suspended';
  resume(): Promise<void> {
    // Counts the attempts to play. The chime asks a suspended context to resume once, so one chime
    // adds one.
    chimes += 1;
    return new Promise(() => {});
  }
  async close(): Promise<void> {}
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
  vi.stubGlobal('Notification', FakeNotification);
  vi.stubGlobal('AudioContext', BlockedAudioContext);
  // A test may change this static field, and taking the stubs away doesn't set it back.
  FakeNotification.permission = 'granted';
  shown = [];
  chimes = 0;
  hub = createTestHub({ chats: [createTestChat({ id: 'a', title: '' })] });
  notices = new TaskNotificationManager(hub);
  notices.bindWindowState();
  // Sets both focus and hover, whatever `document.hasFocus()` answers in the test's page.
  window.dispatchEvent(new Event('focus'));
});

afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function end(reason: TurnEndReason = 'done', chatId = 'a'): Promise<void> {
  hub.store.turns.announceEnd({ chatId, reason, request: null, text: '', byFrame: true });
  // The blocked chime gives up after 1000 ms and the notification waits for it, so a shorter
  // advance would find `shown` empty.
  await vi.advanceTimersByTimeAsync(1000);
}

const blur = () => window.dispatchEvent(new Event('blur'));

// The last value of a row is the expected number of chimes and of notifications alike.
test.each([
  ['is watching', () => {}, 'done', 0],
  ['works elsewhere', blur, 'done', 1],
  [
    'has moved the pointer away',
    () => document.documentElement.dispatchEvent(new Event('mouseleave')),
    'done',
    1,
  ],
  ['has hidden the window', () => vi.spyOn(document, 'hidden', 'get').mockReturnValue(true), 'done', 1],
  ['works elsewhere', blur, 'error', 0],
  ['works elsewhere', blur, 'stopped', 0],
] as const)('a user who %s (%#)', async (_, act, reason, count) => {
  act();
  await end(reason);
  expect([chimes, shown.length]).toEqual([count, count]);
});

test.each([
  ['the notification is off', () => notices.setEnabled(false), [1, 0]],
  ['the chime is off', () => notices.setSoundEnabled(false), [0, 1]],
  ['permission is denied', () => (FakeNotification.permission = 'denied'), [1, 0]],
  ['permission must be asked for', () => (FakeNotification.permission = 'default'), [1, 1]],
])('chimes and notifications when %s', async (_, prepare, counts) => {
  prepare();
  blur();
  await end();
  expect([chimes, shown.length]).toEqual(counts);
});

test('a newer notification takes the older one’s place, and has its own ten seconds', async () => {
  blur();
  await end();
  await vi.advanceTimersByTimeAsync(5000);
  await end('done', 'unknown');
  // Counted from the start, the first notification appears at 1 s and the second at 7 s. It is now
  // 16 s: the first one's timer ran out at 11 s and must have left the second open.
  await vi.advanceTimersByTimeAsync(9000);
  expect(shown).toMatchObject([
    {
      title: 'Untitled Chat completed',
      options: { body: 'Default • The AI finished its task.' },
      isClosed: true,
    },
    { title: 'Quorvex task completed', options: { body: 'The AI finished its task.' }, isClosed: false },
  ]);
  // Reaches 17 s, ten seconds after the second notification appeared.
  await vi.advanceTimersByTimeAsync(1000);
  expect(shown[1]?.isClosed).toBe(true);
});

test('a click has the host bring the window forward, and opens the chat even when that fails', async () => {
  // The rejection must neither hold up the opening of the chat nor go uncaught.
  const focusWindow = vi.fn().mockRejectedValue(new Error('No such request'));
  vi.stubGlobal('shellBridge', { focusWindow });
  const setActive = vi.fn();
  Object.assign(hub.chatManager, { setActive });
  blur();
  await end();
  shown[0]?.dispatchEvent(new Event('click'));
  expect(focusWindow).toHaveBeenCalled();
  expect(setActive).toHaveBeenCalledWith('a', expect.any(String));
});
