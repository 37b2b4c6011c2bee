/** The helper's own connection to the edge, by which frames for the account's application arrive. */
import { setTimeout as delay } from 'node:timers/promises';
import { type Fields, isRecord, parseJson } from '../shared/values.ts';

const RECONNECT_DELAY_MS = 2000;

export class EdgeRelay {
  readonly #edgeUrl: string;
  readonly #pass: (frame: Fields) => void;
  #listening = new AbortController();

  constructor(edgeUrl: string, pass: (frame: Fields) => void) {
    this.#edgeUrl = edgeUrl;
    this.#pass = pass;
  }

  /** Listens with a key in place of the one before; an empty one ends the connection. */
  useKey(key: string): void {
    this.#listening.abort();
    this.#listening = new AbortController();
    if (key && this.#edgeUrl) void this.#keepListening(key, this.#listening.signal);
  }

  async #keepListening(key: string, signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      // An edge that is away is asked again; an abort ends the loop.
      await this.#listen(key, signal).catch(() => {});
      await delay(RECONNECT_DELAY_MS, null, { ref: false });
    }
  }

  async #listen(key: string, signal: AbortSignal): Promise<void> {
    const { body } = await fetch(`${this.#edgeUrl}/relay`, {
      headers: { Authorization: `Bearer ${key}` },
      signal,
    });
    let rest = '';
    for await (const text of body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const lines = (rest + text).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) {
        const frame = parseJson(line.replace(/^data: /, ''));
        if (isRecord(frame)) this.#pass(frame);
      }
    }
  }
}
