/** What becomes of a prompt that is entered while its chat may be busy. */
export type PromptRoute = 'start' | 'steer' | 'queue';

export interface ChatTurn {
  running: boolean;
  /** The user pressed Stop and the helper has not confirmed it yet. */
  stopping: boolean;
}

export function routePrompt(turn: ChatTurn, queueMode: boolean): PromptRoute {
  if (!turn.running) return 'start';
  // A steer would reach a turn that is about to end.
  return queueMode || turn.stopping ? 'queue' : 'steer';
}
