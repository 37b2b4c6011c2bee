/** The page as it is on another computer, for tests and pictures. */
import type { AppRun } from './app-kit.ts';

/** Reloads the page, which for this one load gets these answers to the bridge's operations. */
export async function reloadWithAnswers(run: AppRun, answers: Record<string, unknown>): Promise<void> {
  const { identifier } = await run.page.evaluateOnNewDocument((given) => {
    const operations = Object.entries(given).map(([name, answer]) => [
      name,
      () => (name === 'getPlatform' ? answer : Promise.resolve(answer)),
    ]);
    // The bridge is frozen and can't be replaced, but `shellBridge()` looks it up anew every time.
    const { get } = Reflect;
    Reflect.get = (...args: Parameters<typeof get>) =>
      args[1] === 'shellBridge' ? { ...get(...args), ...Object.fromEntries(operations) } : get(...args);
  }, answers);
  await run.reload();
  await run.page.removeScriptToEvaluateOnNewDocument(identifier);
}
