/*
 * Plays two pages that share one host copy, with a single local storage whose contents are swapped
 * between them. `chooseEntries` is checked alone with a table of change times; the later tests run
 * `openSharedStorage` against a fake host that applies changes as they arrive. Hand-overs run in a
 * microtask after the change, so the tests wait for the host before they switch pages.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PageStorage } from './bridge.ts';
import { chooseEntries, openSharedStorage } from './shared-storage.ts';
import { followStorage, KEYS, remove, set } from './storage.ts';

let host: PageStorage;

beforeEach(() => {
  localStorage.clear();
  followStorage(() => {});
  // A change time of 0 means no copy yet, so the first page to open supplies its own set.
  host = { changedAt: 0, entries: {} };
  vi.stubGlobal('shellBridge', {
    readPageStorage: async () => structuredClone(host),
    async changePageStorage(changedAt: number, changes: Record<string, string | null>) {
      host.changedAt = changedAt;
      for (const [key, value] of Object.entries(changes)) {
        if (value === null) delete host.entries[key];
        else host.entries[key] = value;
      }
      return { success: true };
    },
  });
});

/** Changes to the other page, which has a storage of its own. */
function switchPage(storage: Readonly<Record<string, string>>): Record<string, string> {
  // Copied before the clearing, change time included, so that this page can return later with its
  // old state.
  const left = { ...localStorage };
  localStorage.clear();
  for (const [key, value] of Object.entries(storage)) localStorage.setItem(key, value);
  return left;
}

/**
 * Both sets hold `model` and each has one key of its own, so a result shows whether one set won or
 * the two were merged.
 */
const own = (changedAt: number) => ({ changedAt, entries: { model: 'own', draft: 'own' } });
const copy = (changedAt: number) => ({ changedAt, entries: { model: 'copy', tabs: 'copy' } });

// In the last row the page's time 1 lies before the founding at 2, so the two count as never met:
// the sets merge and the page's `model` wins, although the copy's time 3 is newer.
test.each([
  ['no copy yet', own(0), copy(0), false, { model: 'own', draft: 'own' }],
  ['a newer copy', own(1), copy(2), false, { model: 'copy', tabs: 'copy' }],
  ['a copy that missed the last change', own(2), copy(1), true, { model: 'own', draft: 'own' }],
  ['the stand-in meets the copy', own(0), copy(1), true, { model: 'copy', tabs: 'copy' }],
  [
    'the page meets one of the stand-in',
    own(0),
    copy(1),
    false,
    { model: 'own', draft: 'own', tabs: 'copy' },
  ],
  [
    'the page meets a copy that the stand-in has begun anew',
    own(1),
    { ...copy(3), foundedAt: 2 },
    false,
    { model: 'own', draft: 'own', tabs: 'copy' },
  ],
])('%s', (_case, mine, theirs, isStandIn, chosen) => {
  expect(chooseEntries(mine, theirs, isStandIn)).toEqual(chosen);
});

test('each page goes on with what the other has changed and deleted, secrets excepted', async () => {
  const plainServers = '[{"name":"a","env":{"TOKEN":"secret"}}]';
  switchPage({ theme: 'studio', tabs: '[1]', [KEYS.apiKey]: 'key', [KEYS.mcpServers]: plainServers });
  await openSharedStorage();
  set('model', 'new');
  await vi.waitFor(() => expect(host.entries).toEqual({ theme: 'studio', tabs: '[1]', model: 'new' }));
  // Going back to `studio` must reach the host too, which works only if each change updates the
  // value that the next is compared with.
  for (const theme of ['dark', 'studio']) {
    set('theme', theme);
    await vi.waitFor(() => expect(host.entries.theme).toBe(theme));
  }

  const firstPage = switchPage({});
  await openSharedStorage();
  expect(localStorage).toMatchObject({ theme: 'studio', tabs: '[1]', model: 'new' });
  remove('tabs');
  set('draft', 'offline');
  await vi.waitFor(() => expect(host.entries).toEqual({ theme: 'studio', model: 'new', draft: 'offline' }));

  switchPage(firstPage);
  await openSharedStorage();
  const { quorvex_storage_changed_at: changedAt, ...entries } = { ...localStorage };
  expect(entries).toEqual({
    theme: 'studio',
    model: 'new',
    draft: 'offline',
    [KEYS.apiKey]: 'key',
    [KEYS.mcpServers]: plainServers,
  });
  // Taking over the newer copy leaves nothing to hand over, so the page adopts the host's time
  // unchanged.
  expect(Number(changedAt)).toBe(host.changedAt);
});

test('with an older host the page keeps its own set', async () => {
  // Without the two storage calls, opening returns before it writes anything, even the change
  // time.
  vi.stubGlobal('shellBridge', {});
  set('model', 'own');
  await openSharedStorage();
  expect({ ...localStorage }).toEqual({ model: 'own' });
});
