import type { Turn } from '../turn.ts';

export async function playAgent(turn: Turn, _pictures: string): Promise<void> {
  await turn.hint('Working');
  turn.say('Hello.');
}
