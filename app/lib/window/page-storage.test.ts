import { readFileSync, statSync, writeFileSync } from 'node:fs';
import * as files from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { createPageStorage } from './page-storage.ts';

vi.mock('node:fs/promises', { spy: true });

test('what the page changes and deletes outlasts the host, readable by the owner only', async () => {
  const path = join(newFolder(), 'copy.json');
  const storage = createPageStorage(path);
  expect(await storage.read()).toEqual({ changedAt: 0, entries: {} });
  // Nobody waits for the answer before the next change.
  const changes = [{ a: '1', b: '2' }, { a: null, c: '3' }, { c: '4' }];
  await Promise.all(changes.map((change, index) => storage.change(index + 1, change)));
  expect(await createPageStorage(path).read()).toEqual({ changedAt: 3, entries: { b: '2', c: '4' } });
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test('a damaged copy counts as none, and is replaced by what the page then gives', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const path = join(newFolder(), 'copy.json');
  writeFileSync(path, '{"changedAt":5,"entr');
  const storage = createPageStorage(path);
  expect(await storage.read()).toEqual({ changedAt: 0, entries: {} });
  await storage.change(6, { a: '1' });
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ changedAt: 6, entries: { a: '1' } });
});

test('a copy that a virus scanner holds is not replaced by the few settings of the page that stands in', async () => {
  const path = join(newFolder(), 'copy.json');
  await createPageStorage(path).change(5, { drafts: 'long', tabs: 'many' });
  const storage = createPageStorage(path);
  vi.mocked(files.readFile).mockRejectedValueOnce(Object.assign(new Error('EBUSY'), { code: 'EBUSY' }));
  await expect(storage.read()).rejects.toThrow('EBUSY');
  await storage.change(6, { theme: 'dark' });
  expect(JSON.parse(readFileSync(path, 'utf8')).entries).toEqual({
    drafts: 'long',
    tabs: 'many',
    theme: 'dark',
  });
});
