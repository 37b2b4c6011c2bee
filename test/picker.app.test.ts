/** What is chosen in the dropdowns of the whole application goes out with the next turn. */
import { beforeEach, expect, test } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';

let run: AppRun;

shareRun({}, (fresh) => {
  run = fresh;
});
beforeEach(() => run.page.setViewport({ width: 800, height: 600 }));

/**
 * The keys go out one after another, each awaited, since what a key does depends on the menu state
 * that the one before has left.
 */
async function press(...keys: Parameters<AppRun['page']['keyboard']['press']>[0][]): Promise<void> {
  for (const key of keys) await run.page.keyboard.press(key);
}

test('subagent, route, model, effort and Fast, chosen by keyboard', async () => {
  await run.click('#btn-settings');
  await run.click('[data-settings-section="chat"]');
  await run.page.focus('#codex-playtest-subagent-trigger');
  await press('Space', 'End', 'Enter');
  // Shows that the first round chose the last entry. Only then does the second round open the list
  // again, go to the first entry and one down, and choose that.
  await run.waitForText('GPT 5.6 Terra', '#codex-playtest-subagent-trigger');
  await press('Enter', 'Home', 'ArrowDown', 'Space');
  await run.click('#btn-save-settings');

  await run.newChat();
  await run.page.waitForSelector('#composer-credit-priority-control:not(.hidden)');
  await run.page.focus('#composer-model-trigger');
  await press('Enter', 'ArrowUp', 'ArrowRight');
  // The next keys act on the entries of this provider, so they must wait until the menu shows
  // them.
  await run.page.waitForSelector('#composer-model-menu [data-provider="codex"]');
  await press('Tab', 'Enter', 'ArrowRight', 'End', 'PageUp', 'PageUp', 'Enter', 'Escape');

  // Replaced on the prototype, so that a socket already open is covered too. Only a frame with a
  // `prompt` is kept, and each is still sent on. The outer braces keep `send` from becoming a
  // global name.
  await run.page.evaluate(`{
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      if ('prompt' in JSON.parse(text)) globalThis.turn = JSON.parse(text);
      send.call(this, text);
    };
  }`);
  await run.send('Add a coin counter');
  // Waits until such a frame has gone out. Fields that aren't listed here may hold anything.
  expect(await (await run.page.waitForFunction('globalThis.turn')).jsonValue()).toMatchObject({
    use_quorvex_credits: false,
    model: 'gpt-6-astra',
    reasoning_level: 'ultra',
    service_tier: 'fast',
    auto_playtest: false,
    codex_playtest_subagent_model: 'gpt-6-astra',
  });
});
