/**
 * The page of the app origin and the shipped one, which stands in for it without a network, have a local storage each. The
 * host keeps a copy for both: a start takes over what the other page has changed, and every change is handed over.
 */
import type { PageStorage } from './bridge.ts';
import { shellBridge } from './platform.ts';
import { followStorage, getRaw, KEYS, set } from './storage.ts';
import { withTimeout } from './with-timeout.ts';

/** When this page's own storage last changed, in the host's copy as well as here. */
const CHANGED_AT_KEY = 'quorvex_storage_changed_at';

/** Earlier versions kept account keys in them. All three are moved to their place for good at the first start. */
const UNSHARED_KEYS: readonly string[] = [CHANGED_AT_KEY, KEYS.apiKey, KEYS.projects, KEYS.chats];

/** The host writes at once. When its disk hangs, nothing else should wait for ever. */
const KEPT_PATIENCE_MS = 5000;

type Entries = PageStorage['entries'];

let lastHandOver: Promise<unknown> = Promise.resolve();

/** Resolves once a crash can't undo what the page has put into its storage so far. */
export async function whenStorageIsKept(): Promise<void> {
  // The changes of this moment are handed over first.
  await Promise.resolve();
  await withTimeout(lastHandOver, KEPT_PATIENCE_MS);
}

/** A list of servers from an older build may hold credentials in the clear, until it is saved again. */
function isShared(key: string, value: string): boolean {
  return !UNSHARED_KEYS.includes(key) && !(key === KEYS.mcpServers && /"(env|headers)":/.test(value));
}

/**
 * The set to work on: the newer one. Where the two meet for the first time, what the app origin's page holds counts; a
 * copy that was lost may have been begun anew by the other page, from its old set.
 */
export function chooseEntries(own: PageStorage, copy: PageStorage, isStandIn: boolean): Entries {
  if (copy.changedAt === 0) return own.entries;
  const haveMet = own.changedAt > 0 && own.changedAt >= (copy.foundedAt ?? 0);
  if (!haveMet) return isStandIn ? copy.entries : { ...copy.entries, ...own.entries };
  return copy.changedAt > own.changedAt ? copy.entries : own.entries;
}

/** What turns one set into the other; null stands for a deletion. */
export function findChanges(from: Entries, to: Entries): Record<string, string | null> {
  const gone = Object.keys(from).filter((key) => !Object.hasOwn(to, key));
  const changed = Object.entries(to).filter(([key, value]) => from[key] !== value);
  return Object.fromEntries([...gone.map((key) => [key, null] as const), ...changed]);
}

function readOwn(): PageStorage {
  const entries = Object.entries<string>(localStorage).filter(([key, value]) => isShared(key, value));
  return { changedAt: Number(getRaw(CHANGED_AT_KEY)) || 0, entries: Object.fromEntries(entries) };
}

function putInPlace(changes: Record<string, string | null>): void {
  for (const [key, value] of Object.entries(changes)) {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  }
}

/** Before anything else reads the storage. With a host that keeps no copy, each page has its own set. */
export async function openSharedStorage(): Promise<void> {
  const bridge = shellBridge();
  const { readPageStorage, changePageStorage } = bridge ?? {};
  if (!readPageStorage || !changePageStorage) return;
  try {
    const copy = await readPageStorage();
    const own = readOwn();
    const entries = chooseEntries(own, copy, location.protocol === 'file:');
    putInPlace(findChanges(own.entries, entries));

    let changedAt = Math.max(own.changedAt, copy.changedAt);
    let unsent: Record<string, string | null> = {};
    const handOver = () => {
      const changes = unsent;
      unsent = {};
      changedAt = Math.max(Date.now(), changedAt + 1);
      set(CHANGED_AT_KEY, String(changedAt));
      // What the host can't take now, it gets at the next start: this page's set is the newer one then.
      lastHandOver = changePageStorage(changedAt, changes).catch((error: unknown) =>
        console.warn('[STORAGE] The host could not keep a change:', error),
      );
    };
    const note = (changes: Record<string, string | null>) => {
      if (Object.keys(changes).length === 0) return;
      // All changes of one moment go together, also those of a page that is about to go.
      if (Object.keys(unsent).length === 0) queueMicrotask(handOver);
      Object.assign(unsent, changes);
    };

    set(CHANGED_AT_KEY, String(changedAt));
    note(findChanges(copy.entries, entries));
    const known = new Map<string, string | null>(Object.entries(entries));
    followStorage((key, value) => {
      if (!isShared(key, value ?? '') || (known.get(key) ?? null) === value) return;
      known.set(key, value);
      note({ [key]: value });
    });
  } catch (error) {
    console.error('[STORAGE] The settings are not shared with the other page:', error);
  }
}
