/** The host's line to the documents in a window: who asks what, what they are answered and which events they get. */
import type { HostFrame, HostIpcEvent } from '../host-platform.ts';
import type { Session } from './devtools.ts';
import type { HostMessage, PageMessage, ShimNames } from './page/messages.ts';

export interface Frame extends HostFrame {
  url: string;
}

export interface PageLinkOptions {
  session: Session;
  names: ShimNames;
  mainFrameId: string;
  mainFrame: Frame;
  /** Answers a request of the page. */
  invoke(channel: string, senderFrame: HostIpcEvent['senderFrame'], args: unknown[]): Promise<unknown>;
  onOpen(url: string): void;
  onWindowEvent(event: 'focus' | 'window-changed'): void;
}

export class PageLink {
  readonly #options: PageLinkOptions;
  readonly #session: Session;
  readonly #frames = new Map<string, Frame>();
  /** The script contexts of the documents that are still there. */
  readonly #contexts = new Map<number, Frame>();
  #mainContext: number | null = null;

  constructor(options: PageLinkOptions) {
    this.#options = options;
    this.#session = options.session;
    this.#frames.set(options.mainFrameId, options.mainFrame);
    this.#listen();
  }

  /** False while the window shows no document that could answer, as after a crash. */
  get isUp(): boolean {
    return this.#mainContext !== null;
  }

  frame(id: string): Frame {
    const frame = this.#frames.get(id) ?? { url: '' };
    this.#frames.set(id, frame);
    return frame;
  }

  /** An event for a page that isn't there is dropped. */
  send(channel: string, args: unknown[]): void {
    if (this.#mainContext !== null) this.#tell(this.#mainContext, { kind: 'event', channel, args });
  }

  /** All documents are gone. */
  clear(): void {
    this.#contexts.clear();
    this.#mainContext = null;
  }

  #listen(): void {
    const { names, mainFrameId } = this.#options;
    this.#session.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId }: { isDefault?: boolean; frameId?: string } = Object(context.auxData);
      if (!isDefault || !frameId) return;
      this.#contexts.set(context.id, this.frame(frameId));
      if (frameId === mainFrameId) this.#mainContext = context.id;
    });
    this.#session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#contexts.delete(executionContextId);
      if (executionContextId === this.#mainContext) this.#mainContext = null;
    });
    this.#session.on('Runtime.executionContextsCleared', () => this.clear());
    this.#session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === names.toHost) this.#onMessage(JSON.parse(payload), executionContextId);
    });
  }

  #onMessage(message: PageMessage, contextId: number): void {
    const { invoke, onOpen, onWindowEvent } = this.#options;
    switch (message.kind) {
      case 'invoke':
        void this.#answer(contextId, message.id, () =>
          invoke(message.channel, this.#contexts.get(contextId) ?? null, message.args),
        );
        break;
      case 'paths':
        void this.#answer(contextId, message.id, () => this.#readFilePaths(contextId));
        break;
      case 'open':
        onOpen(message.url);
        break;
      default:
        onWindowEvent(message.kind);
    }
  }

  async #answer(contextId: number, id: number, job: () => Promise<unknown>): Promise<void> {
    try {
      this.#tell(contextId, { kind: 'answer', id, value: await job() });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      this.#tell(contextId, { kind: 'failure', id, message });
    }
  }

  #tell(executionContextId: number, message: HostMessage): void {
    const told = this.#session.send('Runtime.callFunctionOn', {
      executionContextId,
      functionDeclaration: '(name, message) => globalThis[name](message)',
      arguments: [{ value: this.#options.names.fromHost }, { value: message }],
    });
    told.catch(() => {}); // The document that wanted to know is gone.
  }

  /** The page has laid the files that it means under a name that only shim and host know. */
  async #readFilePaths(contextId: number): Promise<string[]> {
    const expression = `globalThis[${JSON.stringify(this.#options.names.files)}]`;
    const { result: list } = await this.#session.send('Runtime.evaluate', { expression, contextId });
    const { result: properties } = await this.#session.send('Runtime.getProperties', {
      objectId: list.objectId ?? '',
      ownProperties: true,
    });
    const files = properties.filter(({ name }) => /^\d+$/.test(name));
    const infos = files.map(({ value }) =>
      this.#session.send('DOM.getFileInfo', { objectId: value?.objectId ?? '' }),
    );
    return (await Promise.all(infos)).map(({ path }) => path);
  }
}
