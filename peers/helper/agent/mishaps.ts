/**
 * The agent fails on request, so that every error card can be seen and tried: "play error route", or "play error route 4"
 * for one that only the fifth try gets past. "play error" lists them.
 */
import type { Fields } from '../../shared/values.ts';
import type { TurnScript, TurnStep } from '../switches.ts';
import type { TurnRequest } from '../turn-request.ts';

const REQUEST = /^\s*play error\b\s*([a-z-]*)\s*(\d*)/i;
const NO_CONVERSATION = 'No conversation found with session ID: 6f1c2a90';

const say = (text: string): TurnStep => ({ send: { type: 'agent_text', content: { text } } });
const hint = (label: string, detail: string): TurnStep => ({
  send: { type: 'working_hint', content: { label, detail } },
});
const fail = (error: string, fields: Fields = {}): TurnStep => ({ end: { type: 'error', error, ...fields } });

/** A card that concerns one provider shows only in a chat on that provider's own subscription. */
const MISHAPS = {
  plain: [fail('stream disconnected before completion: error sending request')],
  connection: [hint('Editing', 'game.ServerScriptService.Checkpoints'), { close: 1011 }],
  route: [hint('Exploring', 'game.ServerScriptService'), fail('economy_route_failed')],
  loop: [say('agent_loop_degenerated'), { end: { type: 'done', codex_thread_id: null } }],
  credits: [fail('Your credit balance is too low.')],
  'claude-session': [
    { send: { type: 'error', content: { message: NO_CONVERSATION } } },
    fail(NO_CONVERSATION, { error_code: 'claude_session_not_found' }),
  ],
  'claude-transcript': [
    {
      send: {
        type: 'claude_session_notice',
        content: { text: "Claude could not save this chat's history." },
      },
    },
    say('The work itself is done.'),
  ],
  'claude-login': [say('Not logged in · Please run /login')],
  'claude-crash': [fail('Claude Code keeps crashing on launch (exit status 0xc0000005).')],
  'claude-rate': [say('API Error: Rate limit reached')],
  'codex-login': [fail('Your access token could not be refreshed.', { error_code: 'codex_auth_expired' })],
  'codex-missing': [fail('codex cli not found')],
  'codex-plan': [
    fail("Sorry, 'gpt-5.6-sol' isn't available in Codex when you're signed in with a ChatGPT account."),
  ],
} satisfies Record<string, TurnStep[]>;

export type Mishap = keyof typeof MISHAPS;

const STEPS_BY_NAME = new Map<string, TurnStep[]>(Object.entries(MISHAPS));

export class Mishaps {
  /** A retry keeps the index of the prompt that it repeats. */
  readonly #tries = new Map<string, number>();

  scriptFor({ prompt, chatId, messageIndex }: TurnRequest): TurnScript | undefined {
    const [asked, name = '', times] = REQUEST.exec(prompt) ?? [];
    if (!asked) return undefined;
    const steps = STEPS_BY_NAME.get(name.toLowerCase());
    if (!steps) {
      const names = [...STEPS_BY_NAME.keys()].map((known) => `\`${known}\``).join(', ');
      return {
        steps: [
          say(
            `Say "play error" and one of ${names}. A number after it is how often it fails. One that names a provider shows its way out in a chat with that provider, on your own subscription.`,
          ),
        ],
      };
    }
    const key = `${chatId} ${messageIndex}`;
    const tries = (this.#tries.get(key) ?? 0) + 1;
    this.#tries.set(key, tries);
    return { steps: tries <= Number(times || 1) ? steps : [say(`Try ${tries} went through.`)] };
  }
}
