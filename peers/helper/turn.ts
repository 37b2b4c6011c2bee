/** One running turn, as the agent sees it: it reports, asks the application's shell, and hears of steers and of its end. */
import { setTimeout as delay } from 'node:timers/promises';
import type { DispatchedFrame } from '../../app/src/js/protocol/frames.ts';
import type { Fields } from '../shared/values.ts';
import type { AgentSession } from './sessions.ts';
import type { TurnRequest } from './turn-request.ts';
import type { Workspace } from './workspace.ts';

const DEFAULT_PACE_MS = 1300;

export interface ShellResult {
  stdout: string;
  stderr: string;
  exitCode: number;
}

export interface TurnLink {
  send: (frame: Fields) => void;
  runShell: (turn: Turn, command: string) => Promise<ShellResult>;
  pace: () => number | undefined;
}

export class Turn {
  readonly request: TurnRequest;
  /** The folder of the game that the agent works on. */
  readonly folder: string;
  readonly workspace: Workspace;
  readonly session: AgentSession;
  /** What the user has added since the turn began. */
  readonly steers: string[] = [];
  /** Everything the agent has said, for the transcript. */
  readonly replies: string[] = [];
  /** Actions in Studio, which an own subscription pays for. */
  actions = 0;
  /** Scripts changed. */
  edits = 0;
  readonly #link: TurnLink;
  readonly #ending = new AbortController();
  #items = 0;
  #stopAsked = false;
  /** Called whenever the user steers or stops, or the turn ends. */
  #wake = () => {};

  constructor(
    request: TurnRequest,
    session: AgentSession,
    folder: string,
    workspace: Workspace,
    link: TurnLink,
  ) {
    this.request = request;
    this.session = session;
    this.folder = folder;
    this.workspace = workspace;
    this.#link = link;
  }

  get isOver(): boolean {
    return this.#ending.signal.aborted;
  }

  /** The last frame is out, or the connection is gone. Whatever still waits in the agent throws. */
  end(): void {
    this.#ending.abort();
    this.#wake();
  }

  /** Fails when the turn ends before the work does. */
  whileRunning<T>(work: Promise<T>): Promise<T> {
    const { signal } = this.#ending;
    return new Promise((resolve, reject) => {
      const onEnd = () => reject(signal.reason);
      if (signal.aborted) onEnd();
      signal.addEventListener('abort', onEnd, { once: true });
      work.then(resolve, reject).finally(() => signal.removeEventListener('abort', onEnd));
    });
  }

  /** The user asks for the end; whether and when it comes is another matter. */
  requestStop(): void {
    this.#stopAsked = true;
    this.#wake();
  }

  steer(prompt: string): void {
    this.steers.push(prompt);
    this.#wake();
  }

  /** Waits for the user; the end of the turn counts as a stop. */
  async until(event: 'stop' | 'steer'): Promise<void> {
    const known = this.steers.length;
    while (!this.isOver && !(event === 'stop' ? this.#stopAsked : this.steers.length > known)) {
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
    }
  }

  async pause(steps = 1): Promise<void> {
    const ms = steps * (this.#link.pace() ?? DEFAULT_PACE_MS);
    await delay(ms, undefined, { signal: this.#ending.signal });
  }

  /** Silent once the turn is over: nothing may follow the frame that ended it. */
  send(frame: DispatchedFrame): void {
    if (!this.isOver) this.#link.send({ session_id: this.request.chatId, ...frame });
  }

  async hint(label: string, detail = '', command?: string): Promise<void> {
    this.send({
      type: 'working_hint',
      content: { label, ...(detail ? { detail } : {}), ...(command ? { command } : {}) },
    });
    await this.pause();
  }

  say(text: string): void {
    this.replies.push(text);
    this.send({ type: 'agent_text', content: { text } });
  }

  nextItem(): number {
    this.#items += 1;
    return this.#items;
  }

  shell(command: string): Promise<ShellResult> {
    return this.#link.runShell(this, command);
  }
}
