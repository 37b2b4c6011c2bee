/*
 * Plays the user, the edge and the site against one `sync` object and checks which account ends up
 * with which route and Auto Playtest value. The test calls `toggle` and `chooseRoute` like a user,
 * the hub's settings pass the switches on to `sync`, and the mocked `fetch` in `request` takes the
 * writes and gives the answers. Many tests hold an answer back and release it later, because the
 * outcome depends on whether it was asked for before or after a switch. Hub, storage, mocks and
 * the counter's elements are set up anew before each test, since all of them carry state.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setAutoPlaytest } from '../composer/selection/auto-playtest.ts';
import { switchRoute } from '../composer/selection/route-switch.ts';
import { KnownAccounts } from '../core/accounts.ts';
import { createTestHub, type TestHub } from '../testing/test-hub.ts';
import { byId, el } from '../ui/dom.ts';
import { AccountBalanceCounter } from './account-balance.ts';
import { AccountsInUse } from './accounts-in-use.ts';

const request = vi.fn<typeof fetch>();
let hub: TestHub;
let sync: AccountsInUse;

const answer = (body: unknown, status = 200) => Response.json(body, { status });

/** Bodies of the writes so far. */
const written = () =>
  request.mock.calls.flatMap(([, init]) => (init?.method === 'PUT' ? [JSON.parse(String(init.body))] : []));

beforeEach(() => {
  localStorage.clear();
  // Besides keeping the output quiet, these spies are what some tests wait on to learn that a
  // write has failed or gone through.
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  // `mockReset` also drops one-time answers that an earlier test queued but never used. Unless a
  // test says otherwise, a request succeeds with an empty object, which holds neither settings nor
  // a balance.
  vi.stubGlobal(
    'fetch',
    request.mockReset().mockImplementation(async () => answer({})),
  );
  hub = createTestHub();
  hub.refreshModelOptions = async () => {};
  hub.hasAutoPlaytestPreference = false;
  hub.autoPlaytest = true;
  // The default in these tests: on with the own subscription, off on the managed route.
  hub.applyDefaultAutoPlaytestForMode = (managed) => {
    hub.autoPlaytest = !managed;
    return true;
  };
  startSync();
  // `updateActionsDisplay` gives up unless both the counter and its fill exist; label, text and
  // bar may be absent.
  document.body.append(
    el('div', { id: 'actions-counter', class: 'hidden' }, el('i', { id: 'actions-bar-fill' })),
  );
});

afterEach(() => {
  document.body.replaceChildren();
  // Also takes back the clock that some tests move with `vi.setSystemTime` without faking the
  // timers.
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Works on whatever `hub` and `hub.accounts` are at the time, so a test can call it again after
 * replacing the accounts, as after a reload of the page.
 */
function startSync(): void {
  const balance = new AccountBalanceCounter(hub);
  sync = new AccountsInUse(hub, balance);
  Object.assign(hub.settings, {
    applyAccountBalancePayload: (payload: unknown) => balance.applyAccountBalancePayload(payload),
    syncAutoPlaytestToEdge: () => sync.saveAutoPlaytest(),
    syncUseQuorvexCreditsToEdge: (managed: boolean) => sync.saveRoute(managed),
  });
}

const chooseRoute = (managed: boolean) => void switchRoute(hub, managed);
const toggle = () => setAutoPlaytest(hub, !hub.autoPlaytest);
/**
 * An empty list means that nothing waits any longer, not that the edge agreed: a refused toggle
 * and a lapsed switch leave the list too.
 */
const untilSaved = () => vi.waitFor(() => expect(hub.accounts.unsavedChangesOf('test-key')).toEqual([]));

test('of three quick switches the edge gets the first and the last', async () => {
  const replies: ((response: Response) => void)[] = [];
  request.mockImplementation(() => new Promise((resolve) => replies.push(resolve)));
  // From `true` the toggles give false, true, false. The first is sent at once; the others wait
  // while `isSending` is set, and the value in the middle never goes out.
  toggle();
  toggle();
  toggle();
  await vi.waitFor(() => expect(replies).toHaveLength(1));
  // This answer contradicts the user's last choice, but a newer switch is still waiting, so
  // `apply` leaves its `autoPlaytest` out.
  replies[0]?.(answer({ settingsValues: { autoPlaytest: true } }));
  await vi.waitFor(() => expect(replies).toHaveLength(2));
  replies[1]?.(answer({ settingsValues: { autoPlaytest: false } }));
  await vi.waitFor(() => expect(hub.autoPlaytest).toBe(false));
  expect(written().map(({ value }) => value)).toEqual([false, false]);
});

test('a refused switch goes back to what the edge holds; a refused route stays as the user chose', async () => {
  request.mockImplementation(async () => answer({}, 500));
  toggle();
  // The first switch sets the confirmed value to the opposite of the new one, here `true`, and the
  // refusal brings that back.
  await vi.waitFor(() => expect(hub.autoPlaytest).toBe(true));
  expect(localStorage.getItem('quorvex_auto_playtest_user_set')).toBe('true');

  chooseRoute(true);
  // One error for the toggle, one for the route. Only the toggle is reverted; the route stays
  // first in the list of unsaved changes.
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledTimes(2));
  expect([hub.useQuorvexCredits, hub.autoPlaytest]).toEqual([true, false]);
  expect(written().at(-1)).toEqual({ use_quorvex_credits: true, autoPlaytest: false });

  request.mockImplementation(async () => answer({}));
  sync.sendUnsaved();
  await untilSaved();
  // The refused toggle, the refused route and the route once more. The toggle was dropped with its
  // refusal, so it isn't repeated.
  expect(written()).toHaveLength(3);
});

test('a switch that the user makes while settings load is kept', async () => {
  let reply = (_response: Response) => {};
  // Only the read made by `load` is held back; the write of the toggle gets the default answer.
  request.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        reply = resolve;
      }),
  );
  const loading = sync.load();
  toggle();
  // The answer was asked for before the toggle. `load` compares the list of unsaved changes with
  // the one it saw at its start, so it notices the switch whether that still waits or is saved by
  // now.
  reply(answer({ settingsValues: { autoPlaytest: true } }));
  await loading;
  expect(hub.autoPlaytest).toBe(false);
});

test.each([
  // what the user does, how the edge answers the first request, Auto Playtest in the end
  ['route, toggle', 200, true],
  ['route, toggle', 500, true],
  ['route, route, toggle', 200, true],
  ['toggle, route', 500, false],
  ['toggle, toggle, route', 200, false],
  ['load, route', 200, false],
  ['toggle, toggle, load', 200, true],
] as const)('Auto Playtest keeps the last choice of: %s (%i)', async (steps, status, expected) => {
  // What the edge holds. Each write changes it, even a first one that is then answered with 500,
  // so a failed answer doesn't prove that nothing was stored.
  const held = { autoPlaytest: true };
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  request.mockImplementation(async (_url, init) => {
    const isFirst = request.mock.calls.length === 1;
    const { key, value, ...change } = JSON.parse(String(init?.body ?? '{}'));
    // Copied before the wait below, so a late answer tells the values as they were when its
    // request came in. A read has no body and changes nothing.
    const settingsValues = { ...Object.assign(held, key ? { [key]: value } : change) };
    await released;
    return answer({ settingsValues }, isFirst ? status : 200);
  });
  hub.hasAutoPlaytestPreference = true;
  // `saveRoute` refreshes the balance before it writes. Without this mock that read would be the
  // first request and would take the status meant for the write.
  vi.spyOn(AccountBalanceCounter.prototype, 'refreshActions').mockResolvedValue(null);
  for (const step of steps.split(', ')) {
    if (step === 'toggle') toggle();
    else if (step === 'load') void sync.load({ refreshManagedCredits: false });
    else chooseRoute(!hub.useQuorvexCredits);
  }
  // Collects each value that the footer is told to show from here on; a single entry at the end
  // proves that the switch never flickered.
  const shown = new Set([hub.autoPlaytest]);
  hub.syncComposerFooterControls = () => shown.add(hub.autoPlaytest);
  await vi.waitFor(() => expect(request).toHaveBeenCalled());
  release();
  // Each answer may start one more request.
  for (let read = 0; read < request.mock.results.length; read++) {
    await request.mock.results[read]?.value;
    // Reading another body and waiting for a frame gives the code time to read its answer and send
    // the next write before the loop checks the count again.
    await answer({}).json();
    await new Promise(requestAnimationFrame);
  }
  // What was refused goes out again.
  await sync.load({ refreshManagedCredits: false });
  await untilSaved();
  expect([[...shown], held.autoPlaytest]).toEqual([[expected], expected]);
});

test('settings that lack the user’s switch of the route don’t turn Auto Playtest on again', async () => {
  chooseRoute(true);
  await untilSaved();
  // The route in this answer contradicts a fresh choice, so `apply` returns before it looks at
  // `autoPlaytest`. Taking that value alone would turn playtests on for the managed route.
  request.mockResolvedValueOnce(
    answer({ settingsValues: { use_quorvex_credits: false, autoPlaytest: true } }),
  );
  await sync.load();
  expect([hub.useQuorvexCredits, hub.autoPlaytest]).toEqual([true, false]);
});

test('automatic playtests of the edge count on the managed route only when somebody chose them', () => {
  const values = { use_quorvex_credits: true, autoPlaytest: true };
  // The route is applied first, so `autoPlaytest` is already judged by the managed default. As
  // nobody chose it, the value is neither confirmed nor stored.
  sync.apply(values, 'edge_load');
  expect(hub.autoPlaytest).toBe(false);
  expect(localStorage.getItem('quorvex_auto_playtest')).toBeNull();
  // The same value from `edge_ws` counts as a switch that the user made elsewhere, so it is
  // applied on the managed route as well.
  sync.apply({ autoPlaytest: true }, 'edge_ws');
  expect(hub.autoPlaytest).toBe(true);
});

test('for two minutes the edge can’t undo a switch of the route', () => {
  vi.useFakeTimers();
  chooseRoute(true);
  sync.apply({ use_quorvex_credits: false }, 'edge_ws');
  expect(hub.useQuorvexCredits).toBe(true);
  // The choice holds for less than 120,000 ms: at exactly that age the edge's value is taken. The
  // test awaits nothing, so no answer to the write is handled in between.
  vi.advanceTimersByTime(120_000);
  sync.apply({ use_quorvex_credits: false }, 'edge_ws');
  expect(hub.useQuorvexCredits).toBe(false);
});

/** Another account comes on screen. */
function show(key: string): void {
  // `sync.show` is given no key, so the hub has to have the new one before the call.
  hub.apiKey = key;
  sync.show();
}

test('a recent switch of the route holds for its own account, and is there again with it', async () => {
  chooseRoute(true);
  request.mockImplementation(async () => answer({ settingsValues: { use_quorvex_credits: false } }));
  show('another');
  // Choices exist for `another` only once its own answer has been applied; until then the check of
  // the route would come too early.
  await vi.waitFor(() => expect(hub.accounts.choicesOf('another')).not.toBeNull());
  expect(hub.useQuorvexCredits).toBe(false);
  show('test-key');
  // The edge still answers `false`, but the choice made under this key is recent enough to
  // outweigh it.
  await sync.load();
  expect(hub.useQuorvexCredits).toBe(true);
});

test.each([
  ['was refused', 500, {}, 'test-key', false],
  ['was refused, under another key now', 500, {}, 'another', true],
  ['was answered with the other route', 200, { use_quorvex_credits: true }, 'test-key', false],
  ['went through', 200, {}, 'test-key', true],
])(
  'long after a switch to the own subscription that %s',
  async (_how, status, settingsValues, laterKey, managed) => {
    request.mockImplementation(async () => answer({ settingsValues }, status));
    hub.updateModelSelection({ model: 'claude-sonnet-5-5' });
    chooseRoute(false);
    // Only the switch that went through logs a success. The status is checked as well, because the
    // row with another key expects the managed route after a refusal.
    const log = managed && status === 200 ? console.log : console.error;
    await vi.waitFor(() => expect(vi.mocked(log).mock.calls.join()).toMatch(/sync.* to edge/));

    // An hour is far beyond the two minutes for which a choice is protected by its age, so what
    // still holds off the payload is a write that is waiting.
    vi.setSystemTime(Date.now() + 3_600_000);
    // `another` starts on the own subscription, so only the payload below can make it managed.
    hub.accounts.change('another', { useQuorvexCredits: false });
    show(laterKey);
    // Replaced after `show`, so that only calls caused by the balance are counted.
    hub.refreshModelOptions = vi.fn(async () => {});
    new AccountBalanceCounter(hub).applyAccountBalancePayload({
      use_managed_ai_credits: true,
      actionsRemaining: 5,
    });
    expect(hub.useQuorvexCredits).toBe(managed);
    // A balance moves neither the open chat nor the menus.
    expect(hub.selectedModel).toBe('claude-sonnet-5-5');
    expect(hub.refreshModelOptions).not.toHaveBeenCalled();
  },
);

test.each([200, 500])(
  'answers (%i) and waiting writes go to their own account, not to the one on screen',
  async (status) => {
    let release = () => {};
    const released = new Promise<void>((resolve) => {
      release = resolve;
    });
    const payload = { settingsValues: { use_quorvex_credits: true }, actionsRemaining: 5 };
    request.mockImplementation(async () => {
      await released;
      return answer(payload, status);
    });
    // Both reads begin under `test-key` and are answered only after `another` has come on screen.
    const reads = [sync.load(), new AccountBalanceCounter(hub).refreshActions()];
    toggle();
    toggle();
    // The route is switched last and turns Auto Playtest off, although the second toggle had just
    // turned it on again.
    const chosen = { useQuorvexCredits: true, autoPlaytest: false, hasChosenAutoPlaytest: true };
    chooseRoute(true);

    const ofAnother = { useQuorvexCredits: false, autoPlaytest: true };
    hub.accounts.change('another', ofAnother);
    show('another');
    hub.accounts.change('another', ofAnother);
    release();
    await Promise.all(reads);
    await vi.waitFor(() =>
      expect(written()).toContainEqual({ use_quorvex_credits: true, autoPlaytest: false }),
    );
    // The waiting writes leave while `another` is on screen, yet they must carry the key of the
    // account in which they were made.
    const writers = request.mock.calls.flatMap(([, init]) =>
      init?.method === 'PUT' ? [new Headers(init.headers).get('Authorization')] : [],
    );
    expect(new Set(writers)).toEqual(new Set(['Bearer test-key']));
    expect(hub.accounts.choicesOf('test-key')).toMatchObject(chosen);
  },
);

test('after a start without a network the balance shows once there is one', async () => {
  request.mockRejectedValue(new TypeError('Failed to fetch'));
  // A failed load doesn't reject, so the test can go on to the `online` event, which has to start
  // the next request by itself.
  await sync.load();
  request.mockImplementation(async () => answer({ actionsRemaining: 420 }));
  dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(byId('actions-counter').classList).not.toContain('hidden'));
});

test('credits of one account never show under another key', async () => {
  hub.useQuorvexCredits = true;
  const balance = new AccountBalanceCounter(hub);
  request.mockImplementation(async () => {
    // The account changes during the request: `refreshManagedAiCredits` has noted the old key by
    // then and compares it with the one on screen once the answer is there.
    show('another');
    return answer({ credits_remaining: 5 });
  });
  expect(await balance.refreshManagedAiCredits()).toBeNull();
  expect(hub.actionsRemaining).toBeNull();
});

test.each([
  ['no key', '', 200],
  ['a key whose load fails', 'another', 500],
])('a change to %s takes the previous balance away', async (_case, key, status) => {
  chooseRoute(true);
  request.mockImplementation(async () => answer({ credits_remaining: 5 }));
  await sync.load();
  expect(hub.actionsRemaining).toBe(5);

  request.mockImplementation(async () => answer({}, status));
  show(key);
  await sync.load();
  // Each route that is told shows the latest payload again.
  sync.apply({ use_quorvex_credits: true }, 'edge_ws');
  // If the payload of the previous account were still kept, telling the route would have applied
  // it again and shown 5.
  expect(hub.actionsRemaining).toBeNull();
  expect(document.querySelector('#actions-counter.hidden')).not.toBeNull();
});

test('an account that was never seen gets 600 ms for its choices', async () => {
  vi.useFakeTimers();
  request.mockImplementation(async () => answer({ settingsValues: { use_quorvex_credits: true } }));
  await sync.learnChoices('never seen');
  expect(hub.accounts.choicesOf('never seen')).toMatchObject({ useQuorvexCredits: true });
  request.mockImplementation(() => new Promise(() => {}));
  const settled = vi.fn();
  void sync.learnChoices('silent').then(settled);
  // 599 ms and then 1 ms more pin the limit to exactly 600. The request never answers, so nothing
  // but the limit can end the wait.
  await vi.advanceTimersByTimeAsync(599);
  expect(settled).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(settled).toHaveBeenCalled();
});

test.each([
  // Another computer may have chosen since, so credits are spent only for a switch that is still fresh.
  ['to the own subscription goes out again, and an older answer can’t undo it', false, false, true],
  ['to Quorvex Credits has lapsed', true, false, true],
])(
  'an hour after the end of the page has cut it off, a switch %s',
  async (_what, chosen, managed, autoPlaytest) => {
    // The edge starts with the opposite route and playtests off, so each switch that reaches it
    // shows in `held`.
    const held = { use_quorvex_credits: !chosen, autoPlaytest: false };
    sync.apply(held, 'edge_ws');
    request.mockReturnValue(new Promise(() => {}));
    chooseRoute(chosen);
    toggle();
    // Only the route has been sent, and it never gets an answer; the toggle waits behind it.
    expect(written()).toHaveLength(1);

    vi.setSystemTime(Date.now() + 3_600_000);
    // New accounts and a new sync stand for the reloaded page. The waiting switches have to come
    // back through `restore`.
    hub.accounts = new KnownAccounts(hub);
    hub.accounts.restore('test-key');
    startSync();
    request.mockClear();
    let tellOld = () => {};
    const toldOld = new Promise<void>((resolve) => {
      tellOld = resolve;
    });
    request.mockImplementation(async (_url, init) => {
      // Copied when the read is asked for but told only after `tellOld`, so it may lack writes
      // that are saved by then.
      const old = { ...held };
      if (init?.method !== 'PUT') {
        await toldOld;
        return answer({ settingsValues: old });
      }
      const { key, value, ...change } = JSON.parse(String(init.body));
      return answer({ settingsValues: { ...Object.assign(held, key ? { [key]: value } : change) } });
    });
    const loading = sync.load({ refreshManagedCredits: false });
    await untilSaved();
    // A lapsed switch is dropped without a write, so the edge keeps its route. The toggle behind
    // it still goes out, hence `true` in both rows.
    expect(held).toEqual({ use_quorvex_credits: managed, autoPlaytest });
    // Nothing waits any more at this point. `load` still treats the answer as older, because
    // switches were waiting when it began.
    tellOld();
    await loading;
    expect([hub.useQuorvexCredits, hub.autoPlaytest]).toEqual([managed, autoPlaytest]);
  },
);

test('an earlier version’s choices wait for their account while its key can’t be read', () => {
  localStorage.setItem('quorvex_use_quorvex_credits', 'true');
  hub.useQuorvexCredits = true;
  // The first round is a start without a readable key, the second the next start with one. The
  // choice must neither go to the empty key nor get lost in between.
  for (const key of ['', 'test-key']) {
    hub.accounts = new KnownAccounts(hub);
    hub.accounts.restore(key);
    hub.accounts.giveToOwner(key);
  }
  expect(hub.accounts.choicesOf('test-key')?.useQuorvexCredits).toBe(true);
});

test('a write that the edge never answers doesn’t hold up the next for ever', async () => {
  const limit = new AbortController();
  // The first signal asked for belongs to the toggle's write, so the test can end that write at
  // will instead of waiting for the 30 seconds.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  request.mockImplementation(async () => answer({}));
  request.mockImplementationOnce(
    (_url, init) =>
      new Promise((_resolve, reject) => {
        // The mock has to watch the signal itself; a real `fetch` would reject on its own.
        init?.signal?.addEventListener('abort', () => reject(new Error('Timed out')));
      }),
  );
  toggle();
  await vi.waitFor(() => expect(written()).toHaveLength(1));
  // Queued behind the write that hangs. Only when the abort makes that one fail does the loop in
  // `sendUnsaved` reach the route.
  chooseRoute(true);
  limit.abort();
  await vi.waitFor(() =>
    expect(written()).toContainEqual({ use_quorvex_credits: true, autoPlaytest: false }),
  );
});
