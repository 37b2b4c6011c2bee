/** The host's copy of the page's local storage, of which the app origin's page and the shipped one have one each. */
import type { PageStorage, Result } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { asRecord } from '../../src/js/core/outside-values.ts';
import { KeptFile } from '../system/kept-file.ts';
import { onFile } from './page-files.ts';

interface StorageCopy {
  changedAt: number;
  foundedAt: number;
  entries: Map<string, string>;
}

const isEntry = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string';

/** Without a copy the page gives its own whole set. One that is only held by another program must not be replaced so. */
async function load(file: KeptFile): Promise<StorageCopy> {
  const { changedAt, foundedAt, entries } = (await file.read()) ?? {};
  const texts = Object.entries(asRecord(entries)).filter(isEntry);
  return { changedAt: Number(changedAt) || 0, foundedAt: Number(foundedAt) || 0, entries: new Map(texts) };
}

export function createPageStorage(path: string) {
  const file = new KeptFile(path);
  let loaded: StorageCopy | undefined;
  let waitingChanges = 0;
  let lastChange: Promise<Result> = Promise.resolve({ success: true });

  const open = async () => {
    loaded ??= await load(file);
    return loaded;
  };
  const asPlain = ({ entries, ...times }: StorageCopy) => ({
    ...times,
    entries: Object.fromEntries(entries),
  });

  const keep = async (changedAt: unknown, changes: unknown): Promise<Result> => {
    waitingChanges += 1;
    try {
      const isWritten = await onFile(path, async () => {
        waitingChanges -= 1;
        const copy = await open();
        if (copy.changedAt === 0) copy.foundedAt = Number(changedAt) || 0;
        copy.changedAt = Number(changedAt) || 0;
        for (const [key, value] of Object.entries(asRecord(changes))) {
          if (typeof value === 'string') copy.entries.set(key, value);
          else copy.entries.delete(key);
        }
        // The last of several that wait writes for all.
        if (waitingChanges > 0) return false;
        await file.write(JSON.stringify(asPlain(copy)));
        return true;
      });
      return isWritten ? { success: true } : await lastChange;
    } catch (error) {
      console.error('[PAGE-STORAGE] Failed to keep a change:', errorMessage(error));
      return { success: false, error: errorMessage(error) };
    }
  };

  return {
    /** Rejects when the copy can't be read now; the page then works on its own set alone. */
    read(): Promise<PageStorage> {
      return onFile(path, async () => asPlain(await open()));
    },

    /** A null deletes the entry. Resolves once the change is on disk. */
    change(changedAt: unknown, changes: unknown): Promise<Result> {
      lastChange = keep(changedAt, changes);
      return lastChange;
    },
  };
}
