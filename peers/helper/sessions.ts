/** What the agent remembers: one transcript per provider session, a JSON object per line, like the real CLIs keep them. */
import { randomUUID } from 'node:crypto';
import { appendFile, mkdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { SessionFields } from '../../app/src/js/protocol/frames.ts';
import { asText, type Fields, isRecord } from '../shared/values.ts';
import type { TurnRequest } from './turn-request.ts';

const SESSION_ID = /^[\w-]{1,100}$/;
const TOKENS_OF_INSTRUCTIONS = 11_800;
const CHARACTERS_PER_TOKEN = 4;

export interface AgentSession {
  agent: 'claude' | 'codex';
  id: string;
}

export class Sessions {
  readonly #folder: string;
  /** Only files that a `resolve` has named may be read. */
  readonly #named = new Set<string>();
  /** Length of a transcript when its session was compacted: what lies before no longer counts. */
  readonly #compactedAt = new Map<string, number>();

  constructor(userData: string) {
    this.#folder = join(userData, 'agent-sessions');
  }

  /** The session that a turn goes on with, or a new one. */
  open(request: TurnRequest): AgentSession {
    const agent = request.provider === 'claude' ? 'claude' : 'codex';
    const stored = agent === 'claude' ? request.claudeSessionId : request.codexThreadId;
    const goesOn = !request.rewind && SESSION_ID.test(stored);
    return { agent, id: goesOn ? stored : randomUUID() };
  }

  async record(session: AgentSession, role: 'user' | 'assistant', text: string): Promise<void> {
    const path = this.#pathOf(session);
    await mkdir(join(this.#folder, session.agent), { recursive: true, mode: 0o700 });
    const line = { timestamp: new Date().toISOString(), role, text };
    await appendFile(path, `${JSON.stringify(line)}\n`, { mode: 0o600 });
  }

  async usedTokens(session: AgentSession): Promise<number> {
    const length = await this.#lengthOf(session);
    const counted = length - (this.#compactedAt.get(session.id) ?? 0);
    return TOKENS_OF_INSTRUCTIONS + Math.round(counted / CHARACTERS_PER_TOKEN);
  }

  async compact(session: AgentSession): Promise<void> {
    this.#compactedAt.set(session.id, await this.#lengthOf(session));
  }

  /** What the end of a turn tells the chat. */
  fieldsOf(session: AgentSession, request: TurnRequest): SessionFields {
    if (session.agent === 'codex') return { codex_thread_id: session.id, has_history: true };
    const checkpoints = { ...request.turnCheckpoints, [String(request.messageIndex)]: randomUUID() };
    return { claude_session_id: session.id, turn_checkpoints: checkpoints, has_history: true };
  }

  async resolve(fields: Fields): Promise<Fields> {
    // On the managed route a chat with a Claude model runs in a Codex thread.
    const agent = fields.provider === 'claude' && fields.claudeSessionId ? 'claude' : 'codex';
    const id = asText(agent === 'claude' ? fields.claudeSessionId : fields.codexThreadId);
    const session: AgentSession = { agent, id };
    const filePath = this.#pathOf(session);
    const sizeBytes = SESSION_ID.test(id) ? await this.#lengthOf(session) : 0;
    if (sizeBytes === 0)
      return { success: false, error: 'The chat has no transcript.', code: 'TRANSCRIPT_NOT_FOUND' };
    this.#named.add(filePath);
    return { success: true, agent, agent_chat_file: { path: `${agent}/${id}.jsonl`, filePath, sizeBytes } };
  }

  async read(fields: unknown): Promise<Fields> {
    const filePath = isRecord(fields) ? asText(fields.filePath) : '';
    if (!this.#named.has(filePath))
      return { success: false, error: 'This file was not offered.', code: 'FORBIDDEN' };
    const content = await readFile(filePath, 'utf8');
    return { success: true, content, sizeBytes: Buffer.byteLength(content) };
  }

  #pathOf({ agent, id }: AgentSession): string {
    return join(this.#folder, agent, `${id}.jsonl`);
  }

  async #lengthOf(session: AgentSession): Promise<number> {
    return stat(this.#pathOf(session)).then(
      ({ size }) => size,
      () => 0,
    );
  }
}
