/** Plays a turn from a test's script in place of the agent. */
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields } from '../shared/values.ts';
import type { TurnScript } from './switches.ts';
import type { Turn } from './turn.ts';

export interface Stage {
  send(frame: Fields): void;
  sendText(text: string): void;
  close(code: number): void;
  finish(frame: Fields): void;
}

export async function playScript(script: TurnScript, turn: Turn, stage: Stage): Promise<void> {
  // Each step waits for the one before it, so a wait, a shell run or turn.until holds up the rest
  // of the script. A rejection from one of them ends the play there.
  for (const step of script.steps) {
    // A step that carries its own session_id overrides the chat's, as it is spread last.
    if ('send' in step) stage.send({ session_id: turn.request.chatId, ...step.send });
    else if ('end' in step) stage.finish(step.end);
    else if ('sendText' in step) stage.sendText(step.sendText);
    else if ('wait' in step) await delay(step.wait);
    else if ('run' in step) await turn.shell(step.run);
    else if ('close' in step) stage.close(step.close);
    else await turn.until(step.until);
  }
}
