/** The browser's control protocol over a pair of pipes: nobody else on this machine can connect to it. */
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** What a command takes and answers; the browser is trusted to keep to its protocol. */
type Params<Method extends keyof Commands> = Commands[Method]['paramsType'][0];
type Answer<Method extends keyof Commands> = Commands[Method]['returnType'];

export interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface Waiting {
  resolve(answer: unknown): void;
  reject(reason: Error): void;
}

const MESSAGE_END = 0;

export class DevTools {
  readonly #toBrowser: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #sessions = new Map<string, Session>();
  /** The part of a message that has arrived so far. */
  #received: Buffer[] = [];
  #lastId = 0;
  #closed = false;
  /** Sees each message first and may take it: the session that a message belongs to is then not asked. */
  intercept: (message: Message) => boolean = () => false;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#toBrowser = toBrowser;
    fromBrowser.on('data', (chunk: Buffer) => this.#read(chunk));
    fromBrowser.on('close', () => this.#close());
    // A browser that ends while it is written to; `close` follows.
    toBrowser.on('error', () => {});
    fromBrowser.on('error', () => {});
  }

  /** The browser itself has the empty id. */
  session(id = ''): Session {
    const session = this.#sessions.get(id) ?? new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  request(method: string, params: unknown, sessionId: string): Promise<unknown> {
    if (this.#closed) return Promise.reject(new Error('The browser has ended'));
    const id = ++this.#lastId;
    this.write({ id, method, params, ...(sessionId && { sessionId }) });
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
  }

  write(message: Message): void {
    if (!this.#closed) this.#toBrowser.write(`${JSON.stringify(message)}\0`);
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(MESSAGE_END); end >= 0; end = chunk.indexOf(MESSAGE_END, start)) {
      const text = Buffer.concat([...this.#received, chunk.subarray(start, end)]).toString();
      this.#received = [];
      start = end + 1;
      this.#dispatch(JSON.parse(text));
    }
    if (start < chunk.length) this.#received.push(chunk.subarray(start));
  }

  #dispatch(message: Message): void {
    if (this.intercept(message)) return;
    if (message.id === undefined) {
      this.#sessions.get(message.sessionId ?? '')?.emit(message.method ?? '', message.params);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(message.error.message));
    else waiting?.resolve(message.result);
  }

  #close(): void {
    this.#closed = true;
    for (const { reject } of this.#waiting.values()) reject(new Error('The browser has ended'));
    this.#waiting.clear();
  }
}

/** The conversation with one window's page, or with the browser itself. */
export class Session {
  readonly #devTools: DevTools;
  readonly #events = new EventEmitter();

  constructor(
    devTools: DevTools,
    readonly id: string,
  ) {
    this.#devTools = devTools;
  }

  send<Method extends keyof Commands>(method: Method, params?: Params<Method>): Promise<Answer<Method>> {
    return this.#devTools.request(method, params ?? {}, this.id) as Promise<Answer<Method>>;
  }

  on<Event extends keyof Events>(event: Event, listener: (params: Events[Event][0]) => void): void {
    this.#events.on(event, listener);
  }

  emit(event: string, params: unknown): void {
    this.#events.emit(event, params);
  }
}
