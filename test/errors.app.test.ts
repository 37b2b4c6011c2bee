/** The way out of each failure, by its card's own button. */
import { beforeEach, expect, test } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { CLAUDE_VERSION, isSignedIn, setSignedIn } from '../peers/shared/cli-stubs.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { CLAUDE, CODEX, MANAGED, playError } from './error-steps.ts';
import { say } from './turn-steps.ts';

const longReply = Array.from({ length: 100 }, (_, line) => `Line ${line}`).join('\n\n');
/**
 * The turn stays open after its text, so the connection can be cut while it still runs.
 */
const switches: HelperSwitches = {
  pace: 20,
  turns: [{ prompt: 'a long one', steps: [say(longReply), { until: 'stop' }] }],
};

let run: AppRun;

shareRun({ switches }, (fresh) => {
  run = fresh;
});
// The tests share one application. A new chat keeps the cards and prompts of one test out of the
// selectors and counts of the next.
beforeEach(() => run.newChat());

const countPrompts = () => run.page.$$eval('#messages .message.user', (bubbles) => bubbles.length);

test('a lost Claude session goes on in a fresh one: once by itself, then by its button', async () => {
  // Two failures are needed: the page answers the first with a try of its own, and the second
  // leaves the button to the user. The press then makes the third try, which goes through.
  await playError(run, CLAUDE, 'claude-session', 2);
  await run.page.waitForSelector('.error-entry ~ .error-entry');
  await run.click('.claude-fresh-session-btn:enabled');
  await run.waitForText('Try 3 went through.');
  expect(await run.page.$('.claude-fresh-session-btn:enabled')).toBeNull();
  // Three tries, but one bubble: repeating a turn must not repeat the user's prompt.
  expect(await countPrompts()).toBe(1);
});

test('a retry of the Standard route that works leaves nothing of the failure', async () => {
  await playError(run, MANAGED, 'route');
  // On a busy machine the countdown may have pressed it by then.
  await run.page.evaluate("document.querySelector('.retry-route-economy-btn')?.click()");
  await run.waitForText('Try 2 went through.');
  // With "hidden" the wait also ends when the note is not in the page at all.
  await run.page.waitForSelector('.route-failure-note', { hidden: true });
});

test('a model that repeats itself gets one more try by itself, and then one by the button', async () => {
  await playError(run, CODEX, 'loop', 2);
  // The sibling selector matches from the second note on, so it waits past the page's own try.
  await run.page.waitForSelector('.route-failure-note ~ .route-failure-note');
  await run.waitForTurn('over');
  await run.click('.retry-degeneration-btn');
  await run.waitForText('Try 3 went through.');
  await run.waitForTurn('over');
  expect(await run.page.$('.retry-degeneration-btn:enabled')).toBeNull();
});

test('a model outside the plan is changed for the free one', async () => {
  await playError(run, CODEX, 'codex-plan');
  await run.click('.retry-terra-btn');
  await run.waitForText('Try 2 went through.');
  // The choice for the next message and the model kept in the chat have to change together.
  expect(await run.page.evaluate('[app.selectedModel, app.activeChat.model]')).toEqual([
    'gpt-5.6-terra',
    'gpt-5.6-terra',
  ]);
  await run.waitForTurn('over');
  expect(await run.page.$('.retry-terra-btn:enabled')).toBeNull();
});

test('an expired Claude sign-in can be left for Quorvex Credits', async () => {
  await playError(run, CLAUDE, 'claude-login');
  await run.click('.use-credits-btn');
  await run.waitForText('Try 2 went through.');
  // The steps before have switched the credits off for this selection, so the value can only come
  // from the button.
  expect(await run.page.evaluate('app.useQuorvexCredits')).toBe(true);
});

test('an expired ChatGPT sign-in is renewed in its card', async () => {
  await playError(run, CODEX, 'codex-login');
  // Signed out after the failure has played and before the button is pressed. Without this, the
  // check below could pass although no sign-in took place.
  await setSignedIn(run.userData, 'codex', false);
  await run.click('.sign-in-btn');
  await run.waitForText('Signed in to ChatGPT.');
  expect(await isSignedIn(run.userData, 'codex')).toBe(true);
  await run.click('.retry-message-btn');
  await run.waitForText('Try 2 went through.');
});

test('Claude Code is reinstalled in its card, on the second try', async () => {
  await playError(run, CLAUDE, 'claude-crash');
  // The spread keeps the pace and the turns and adds the fault. It answers the first press with a
  // 500, and the plain switches go back in before the second press.
  await run.setSwitches({
    ...switches,
    faults: [{ route: 'POST /setup/reinstall-claude', effect: 'answer', status: 500 }],
  });
  await run.click('.reinstall-claude-btn');
  await run.waitForText('Try reinstalling again');
  await run.setSwitches(switches);
  await run.click('.reinstall-claude-btn');
  await run.waitForText(`Reinstalled and verified (${CLAUDE_VERSION})`);
});

test('a turn that the connection cuts off says so, and its reader keeps their place', async () => {
  const scroller = "document.querySelector('#chat-messages-scroll')";
  await run.send('a long one');
  await run.waitForText('Line 99');
  // The chat may still be following its new end.
  await run.page.waitForFunction(`(async () => {
    ${scroller}.scrollTop = 300;
    await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
    return ${scroller}.scrollTop === 300;
  })()`);
  const findPlace = () =>
    run.page.$$eval('#messages .md', (texts) => {
      const read = texts.findLast(({ textContent }) => textContent.includes('Line 99'));
      return read?.getBoundingClientRect().top ?? 0;
    });
  const place = await findPlace();
  await run.page.evaluate('app.wsManager.ws.close()');
  await run.waitForText('The connection was lost before this turn finished.');
  await run.waitForTurn('over');
  expect(place).toBeLessThan(0);
  // A precision of -1 allows a difference of less than 5 pixels: from -180, a move to -184 passes
  // and one to -186 doesn't. The notice of the lost connection may thus come in below, but not
  // push the reader away.
  expect(await findPlace()).toBeCloseTo(place, -1);
});

test.each([
  ['codex-missing', CODEX, '.provider-setup-btn', '#setup-install-screen'],
  ['claude-login', CLAUDE, '.sign-in-btn', '#setup-auth-screen'],
] as const)('the card of %s leads to its setup screen', async (mishap, selection, button, screen) => {
  await playError(run, selection, mishap);
  await run.click(button);
  await run.page.waitForSelector(screen, { visible: true });
  // The page is shared, so it is loaded anew instead of leaving the setup screen to the next test.
  await run.reload();
});

test.each([
  // After the first failure the page tries again by itself, and the button goes off.
  [CLAUDE, 'claude-session', 2, '.error-entry ~ .error-entry .claude-fresh-session-btn'],
  [CLAUDE, 'claude-login', 1, '.use-credits-btn'],
  [CODEX, 'loop', 2, '.route-failure-note ~ .route-failure-note .retry-degeneration-btn'],
] as const)(
  'on %o, %s × %i: who presses %s by keyboard can write on at once',
  async (selection, mishap, failures, button) => {
    await playError(run, selection, mishap, failures);
    // A disabled button takes no focus, and Enter would then go elsewhere. So the button has to be
    // enabled and the turn over before the key is pressed.
    await run.page.waitForSelector(`${button}:enabled`);
    await run.waitForTurn('over');
    await run.page.focus(button);
    await run.page.keyboard.press('Enter');
    // The pressed button may go off or vanish with its card, and the focus must not be lost with
    // it.
    await run.page.waitForSelector('#input-message:focus');
  },
);
