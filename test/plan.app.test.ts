import { expect, test } from 'vitest';
import type { HelperSwitches } from '../peers/helper/switches.ts';
import { type AppRun, shareRun } from './app-kit.ts';
import { CODEX } from './error-steps.ts';
import { openPlanChat, questions, review } from './plan-steps.ts';

const SWITCHES: HelperSwitches = {
  acceptPlanDecisions: true,
  turns: [{ steps: [{ send: { type: 'agent_text', content: { text: 'The chest stands.' } } }] }],
};

let run: AppRun;

shareRun({ switches: SWITCHES }, (fresh) => {
  run = fresh;
});

async function press(...keys: ('Tab' | 'Enter' | 'Space')[]): Promise<void> {
  for (const key of keys) await run.page.keyboard.press(key);
}

test('questions are answered by keyboard, across a restart, and no draft changes its chat', async () => {
  await openPlanChat(run, [questions()]);
  const chatId = await run.page.evaluate('app.activeChat.id');
  await press('Tab', 'Space', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter', 'Tab', 'Tab', 'Enter');
  await run.restart();
  await run.waitForText('On the chest', '.qw-option.is-chosen');

  await run.newChat();
  await run.page.type('#input-message', 'Meant for another chat');
  await run.page.evaluate(`app.chatManager.setActive('${chatId}')`);
  await run.click('.qw-forward');
  await run.waitForText('Noted: Gems; On the chest.');
  expect(await run.page.$eval('textarea#input-message', ({ value }) => value)).toBe('');
});

test('a plan is implemented in its own chat once the approval has stopped', async () => {
  await openPlanChat(run, [review()], CODEX);
  await press('Tab', 'Tab', 'Enter');
  await run.waitForText('The chest stands.');
  await run.waitForText('Plan approved');
  await run.waitForText('in this thread now.', '.user-bubble-plan');
});

test('a plan is implemented in a new chat, also when the helper refuses the approval', async () => {
  await run.setSwitches({ ...SWITCHES, acceptPlanDecisions: false });
  await openPlanChat(run, [review()], CODEX);
  const sourceId = await run.page.evaluate('app.activeChat.id');
  await run.click('.plan-choice.primary');
  await run.waitForText('The chest stands.');
  await run.waitForText('in this new thread.', '.user-bubble-plan');
  expect(await run.page.evaluate('app.activeChat.id')).not.toBe(sourceId);

  await run.page.evaluate(`app.chatManager.setActive('${sourceId}')`);
  await run.waitForText('Plan implementation started in new chat.');
  await run.waitForTurn('over');
  expect(await run.page.$('.plan-review, .plan-panel, .error-entry')).toBeNull();
});
