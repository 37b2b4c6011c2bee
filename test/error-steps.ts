/** Has the local agent fail, on the provider and route that a card needs. */
import type { Mishap } from '../peers/helper/agent/mishaps.ts';
import type { AppRun } from './app-kit.ts';

export const CLAUDE = { provider: 'claude', model: 'claude-opus-5-5[1m]', useQuorvexCredits: false };
export const CODEX = { provider: 'codex', model: 'gpt-6.1-sol', useQuorvexCredits: false };
export const MANAGED = { ...CODEX, useQuorvexCredits: true };

const COUNT_ERRORS = 'app.activeChat.timeline.filter(({ type }) => type === "error").length';

/** Plays the failure in the open chat, until its error is there and the turn is over. */
export async function playError(
  run: AppRun,
  selection: typeof CLAUDE,
  mishap: Mishap,
  times = 1,
): Promise<void> {
  const { page } = run;
  const before = await page.evaluate(COUNT_ERRORS);
  await page.evaluate(`app.setUseQuorvexCredits(${selection.useQuorvexCredits})`);
  await page.evaluate(`app.updateModelSelection(${JSON.stringify(selection)})`);
  await run.send(`play error ${mishap} ${times}`);
  await page.waitForFunction(`${COUNT_ERRORS} > ${before} && !app.isProcessing`);
}
