/** What stands half-written in an editor, kept across restarts until the editor's own button ends it. */
import { readRecord } from '../core/outside-values.ts';
import { getRaw, remove, set } from '../core/storage.ts';

const SAVE_DELAY_MS = 500;

export class HalfWritten {
  private editing = new AbortController();

  constructor(private readonly key: string) {}

  /** `describe` gives what is written by then, as far as it may be stored in the clear, or null when that is nothing. */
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
      if (entry) set(this.key, JSON.stringify(entry));
      else remove(this.key);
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
    return readRecord(getRaw(this.key));
  }

  forget(): void {
    this.editing.abort();
    remove(this.key);
  }
}
