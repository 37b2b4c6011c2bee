/** The usual steps of a turn that the helper plays from a script. */
import type { TurnStep } from '../peers/helper/switches.ts';

export const say = (text: string): TurnStep => ({
  send: { type: 'agent_text', content: JSON.stringify({ text }) },
});

export const hint = (label: string, detail = '', command = ''): TurnStep => ({
  send: { type: 'working_hint', content: { label, detail, command } },
});

export const think = (text: string): TurnStep => ({
  send: { type: 'thinking', content: { item_id: 'thought', text, completed: true } },
});
