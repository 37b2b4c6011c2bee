import { delay } from './delay.ts';

const ATTEMPTS = 4;
const PAUSE_MS = 3000;

/**
 * For what is asked of the helper once for each connection: on a machine that has just woken up it may be too busy to answer.
 * Null stands for no answer.
 */
export async function askAgain<Answer>(ask: () => Promise<Answer | null>): Promise<Answer | null> {
  for (let attempt = 1; ; attempt += 1) {
    const answer = await ask();
    if (answer !== null || attempt === ATTEMPTS) return answer;
    await delay(PAUSE_MS);
  }
}
