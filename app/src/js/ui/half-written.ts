/** What stands half-written in an editor, kept across restarts until the editor's own button ends it. */
import type { SecretsApi } from '../core/contracts/link.ts';
import { readRecord } from '../core/outside-values.ts';
import { getRaw, remove, set } from '../core/storage.ts';

const SAVE_DELAY_MS = 500;

const IN_THE_CLEAR = {
  get: (key: string) => getRaw(key) ?? '',
  set: (key: string, value: string) => (value ? set(key, value) : remove(key)),
};

export class HalfWritten {
  private editing = new AbortController();

  /** What may hold a secret goes into protected storage. */
  constructor(
    private readonly key: string,
    private readonly store: Pick<SecretsApi, 'get' | 'set'> = IN_THE_CLEAR,
  ) {}

  /** `describe` gives what is written by then, or null when that is nothing. */
  follow(editor: HTMLElement, describe: () => object | null): void {
    this.editing.abort();
    this.editing = new AbortController();
    const { signal } = this.editing;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const save = () => {
      clearTimeout(timer);
      timer = undefined;
      if (signal.aborted) return;
      const entry = describe();
      this.store.set(this.key, entry ? JSON.stringify(entry) : '');
    };
    const note = () => {
      // Counted from the first change, so that steady typing is kept too.
      timer ??= setTimeout(save, SAVE_DELAY_MS);
    };
    // Entries are also removed by buttons and added from files.
    for (const event of ['input', 'change', 'click']) editor.addEventListener(event, note, { signal });
    // A page that goes away doesn't wait for the timer.
    window.addEventListener('pagehide', () => timer !== undefined && save(), { signal });
  }

  read(): Record<string, unknown> | null {
    return readRecord(this.store.get(this.key));
  }

  forget(): void {
    this.editing.abort();
    this.store.set(this.key, '');
  }
}
