/** The host's line to the documents in a window: who asks what, what they are answered and which events they get. */
import { isSameOrigin } from '../../lib/window/page-addresses.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { asRecord, parseJson } from '../../src/js/core/outside-values.ts';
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

/** Where the scripts of one document run. */
interface ScriptContext {
  /** The context's plain id is given again in the next page's process. */
  uniqueId: string;
  origin: string;
  frame: Frame;
}

/** Any page can bend what the shim sends, since the two share their globals. */
function readPageMessage(payload: string): PageMessage | null {
  const { kind, id, channel, args, url } = asRecord(parseJson(payload));
  if (kind === 'focus' || kind === 'window-changed') return { kind };
  if (kind === 'open') return typeof url === 'string' ? { kind, url } : null;
  if (typeof id !== 'number') return null;
  if (kind === 'paths') return { kind, id };
  const isRequest = kind === 'invoke' && typeof channel === 'string' && Array.isArray(args);
  return isRequest ? { kind, id, channel, args } : null;
}

export class PageLink {
  readonly #options: PageLinkOptions;
  readonly #session: Session;
  readonly #frames = new Map<string, Frame>();
  /** The script contexts of the documents that are still there. */
  readonly #contexts = new Map<number, ScriptContext>();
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
    const context = this.#mainContext === null ? undefined : this.#contexts.get(this.#mainContext);
    if (context) this.#tell(context, { kind: 'event', channel, args });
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
      const { uniqueId, origin } = context;
      this.#contexts.set(context.id, { uniqueId, origin, frame: this.frame(frameId) });
      if (frameId === mainFrameId) this.#mainContext = context.id;
    });
    this.#session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#contexts.delete(executionContextId);
      if (executionContextId === this.#mainContext) this.#mainContext = null;
    });
    this.#session.on('Runtime.executionContextsCleared', () => this.clear());
    this.#session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const context = this.#contexts.get(executionContextId);
      const message = name === names.toHost && readPageMessage(payload);
      if (context && message) this.#onMessage(message, context);
    });
  }

  #onMessage(message: PageMessage, context: ScriptContext): void {
    const { invoke, onOpen, onWindowEvent } = this.#options;
    switch (message.kind) {
      case 'invoke': {
        // A frame shows one document after another, and its address may be that of another than the one that asks.
        const sender = isSameOrigin(context.origin, context.frame.url) ? context.frame : null;
        void this.#answer(context, message.id, () => invoke(message.channel, sender, message.args));
        break;
      }
      case 'paths':
        void this.#answer(context, message.id, () => this.#readFilePaths(context));
        break;
      case 'open':
        onOpen(message.url);
        break;
      default:
        onWindowEvent(message.kind);
    }
  }

  async #answer(context: ScriptContext, id: number, job: () => Promise<unknown>): Promise<void> {
    try {
      this.#tell(context, { kind: 'answer', id, value: await job() });
    } catch (error) {
      const message = errorMessage(error);
      this.#tell(context, { kind: 'failure', id, message });
    }
  }

  #tell({ uniqueId }: ScriptContext, message: HostMessage): void {
    const told = this.#session.send('Runtime.callFunctionOn', {
      uniqueContextId: uniqueId,
      functionDeclaration: '(name, message) => globalThis[name](message)',
      arguments: [{ value: this.#options.names.fromHost }, { value: message }],
    });
    told.catch(() => {}); // The document that wanted to know is gone.
  }

  /** The page has laid the files that it means under a name that only shim and host know. */
  async #readFilePaths({ uniqueId }: ScriptContext): Promise<string[]> {
    const expression = `globalThis[${JSON.stringify(this.#options.names.files)}]`;
    const { result: list } = await this.#session.send('Runtime.evaluate', {
      expression,
      uniqueContextId: uniqueId,
    });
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
