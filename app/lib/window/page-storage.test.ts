import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { createPageStorage } from './page-storage.ts';

test('what the page changes and deletes outlasts the host, readable by the owner only', async () => {
  const path = join(newFolder(), 'copy.json');
  const storage = createPageStorage(path);
  expect(await storage.read()).toEqual({ changedAt: 0, foundedAt: 0, entries: {} });
  // Nobody waits for the answer before the next change.
  const changes = [{ a: '1', b: '2' }, { a: null, c: '3' }, { c: '4' }];
  await Promise.all(changes.map((change, index) => storage.change(index + 1, change)));
  expect(await createPageStorage(path).read()).toEqual({
    changedAt: 3,
    foundedAt: 1,
    entries: { b: '2', c: '4' },
  });
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test('a change that is written together with later ones counts as kept once it is on disk', async () => {
  const path = join(newFolder(), 'copy.json');
  const storage = createPageStorage(path);
  const first = storage.change(1, { a: '1' });
  void storage.change(2, { b: '2' });
  await first;
  expect((await createPageStorage(path).read()).entries).toEqual({ a: '1', b: '2' });
});
