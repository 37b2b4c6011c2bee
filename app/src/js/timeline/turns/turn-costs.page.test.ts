/** Each cost line shows what its message has been charged, from the frames to the screen and the stored chat. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatPage } from '../../testing/chat-page.ts';

let page: ChatPage;

// The clock is faked before the page is built, so the durations in the cost lines depend on
// nothing but the steps played.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.useFakeTimers({ now: 1_000_000 });
  vi.stubGlobal('shellBridge', {
    onCodexInstallProgress: () => {},
    getCodexCliStatus: async () => ({ installed: true }),
    installCodexCli: async () => {},
  });
  page = new ChatPage();
  page.hub.messageRenderer.render();
});

// The page closes while the fake clock and the stubbed bridge are still in place; the real ones
// return afterwards.
afterEach(() => {
  page.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * A tuple is a charge frame: its kind, the amount and, for a charge meant for a particular
 * message, that message's index counted from 1.
 */
type Step =
  | 'prompt'
  | 'compact'
  | 'retry'
  | 'reply'
  | 'done'
  | 'stopped'
  | 'error'
  | 'own subscription'
  | 'credits'
  | 'restart'
  | readonly [frame: 'credits' | 'actions', charge: number, messageIndex?: number];

const FRAMES = { credits: 'quorvex_credits_cost', actions: 'quorvex_actions_cost' } as const;

/**
 * Each step takes ten seconds, so a turn's time tells how many steps lie between its request and
 * its end: prompt, reply, charge, done reads 30s.
 */
function play(step: Step): void {
  const { hub, a } = page;
  vi.advanceTimersByTime(10_000);
  // Read before the step is played, so that a closing frame names the request in flight; undefined
  // when there is none.
  const end = { client_sent_at_ms: hub.messageSender.getInFlightOp(a.id)?.clientSentAtMs };
  if (typeof step === 'object') {
    // `message_index` stays undefined for a two-part step, which leaves the charge to the latest
    // turn.
    const [frame, charge, message_index] = step;
    page.receive(a, FRAMES[frame], { credits_charged: charge, cost: charge, message_index });
  } else if (step === 'prompt') hub.messageSender.sendContentToChat(`Build ${Date.now()}`, a);
  else if (step === 'compact') hub.messageSender.sendContentToChat('/compact', a);
  else if (step === 'retry') hub.messageSender.sendContentToChat('Build', a, true);
  else if (step === 'reply') page.receive(a, 'agent_text', { content: { text: 'Here it is' } });
  else if (step === 'own subscription' || step === 'credits') hub.useQuorvexCredits = step === 'credits';
  else if (step === 'restart') {
    // Cloning replaces every item with an equal one, as loading a stored chat would, so nothing
    // may depend on the identity of the old objects.
    a.timeline = structuredClone(a.timeline);
    hub.messageRenderer.render();
  } else page.receive(a, step, { ...end, ...(step === 'error' && { error: 'The server is overloaded' }) });
}

// Each row plays its steps and expects one line per footer. In the first, 7 credits for the turn
// and 1 for the compaction make 8, while the time stays at the turn's own 30s. In the retry before
// an answer, 5 + 1 + 1 make 7, and the 40s run from the retry, not from the first prompt. Charges
// on different routes stay separate amounts within one line.
test.each<[name: string, steps: Step[], lines: string[]]>([
  [
    'a compaction of the chat',
    ['prompt', 'reply', ['credits', 7], 'done', 'compact', ['credits', 1], 'done'],
    ['8 Quorvex Credits used · 30s'],
  ],
  [
    'a compaction after a restart',
    ['prompt', 'reply', ['credits', 7], 'done', 'restart', 'compact', ['credits', 1], 'done'],
    ['8 Quorvex Credits used · 30s'],
  ],
  [
    'the last charge of a stopped turn',
    ['prompt', 'reply', ['credits', 5], 'stopped', ['credits', 2]],
    ['7 Quorvex Credits used'],
  ],
  [
    'the last charge of a failed turn',
    ['prompt', 'reply', ['credits', 5], 'error', ['credits', 2, 1]],
    ['7 Quorvex Credits used'],
  ],
  [
    'a retry of what failed before it was answered',
    ['prompt', ['credits', 5], 'error', 'restart', 'retry', ['credits', 1], 'reply', ['credits', 1], 'done'],
    ['7 Quorvex Credits used · 40s'],
  ],
  [
    'a retry of what had begun to be answered',
    ['prompt', ['credits', 4], 'reply', ['credits', 1], 'error', 'retry', 'reply', ['credits', 2], 'done'],
    ['7 Quorvex Credits used · 30s'],
  ],
  [
    'a retry on the other route',
    [
      'own subscription',
      'prompt',
      'reply',
      ['actions', 3],
      'error',
      'credits',
      'retry',
      'reply',
      ['credits', 2],
      'done',
    ],
    ['2 Quorvex Credits used · 3 Quorvex Actions used · 30s'],
  ],
  [
    'a retry on the own subscription, and the last charge of what failed',
    [
      'prompt',
      'reply',
      ['credits', 5],
      'error',
      'own subscription',
      'retry',
      ['credits', 2, 1],
      ['actions', 3],
      'reply',
      'done',
    ],
    ['3 Quorvex Actions used · 7 Quorvex Credits used · 40s'],
  ],
  [
    'a compaction on the other route',
    ['prompt', 'reply', ['credits', 7], 'done', 'own subscription', 'compact', ['actions', 1], 'done'],
    ['7 Quorvex Credits used · 1 Quorvex Actions used · 30s'],
  ],
  [
    'a new prompt, and a late charge for the one before',
    ['prompt', 'reply', ['credits', 5], 'done', 'prompt', ['credits', 1, 1], ['credits', 2], 'reply', 'done'],
    ['6 Quorvex Credits used · 30s', '2 Quorvex Credits used · 40s'],
  ],
])('%s', async (_, steps, lines) => {
  // Rows start on credits; the steps "own subscription" and "credits" switch the route midway.
  page.hub.useQuorvexCredits = true;
  for (const step of steps) {
    play(step);
    // A managed turn leaves once its runtime has been looked for.
    await vi.advanceTimersByTimeAsync(0);
  }
  // Checked twice: first as the frames left the screen, then drawn afresh from a cloned timeline,
  // which shows that the stored items alone carry the same costs.
  expect(page.texts('.message-action-meta')).toEqual(lines);
  page.a.timeline = structuredClone(page.a.timeline);
  page.hub.messageRenderer.render();
  expect(page.texts('.message-action-meta')).toEqual(lines);
});

// The key changes between two charges of one turn. The first 3 reaches the counter; the 4 that
// follows the change must not.
test('a charge comes off the counter of the account that the turn ran under, not of one entered meanwhile', async () => {
  const { hub } = page;
  const charge = vi.fn();
  hub.settings.applyOptimisticCharge = charge;
  hub.useQuorvexCredits = true;
  play('prompt');
  await vi.advanceTimersByTimeAsync(0);
  play(['credits', 3]);
  hub.apiKey = 'another-key';
  play(['credits', 4]);
  expect(charge.mock.calls).toEqual([[3]]);
});
