import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import * as files from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { KeptFile } from './kept-file.ts';

vi.mock('node:timers/promises', () => ({ setTimeout: () => Promise.resolve() }));
vi.mock('node:fs/promises', { spy: true });

const { readFile } = await vi.importActual<typeof files>('node:fs/promises');

let path: string;

/** A new run of the application on the same files. */
const open = () => new KeptFile(path);

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  path = join(newFolder(), 'Köpfe und Rümpfe.json');
  await open().write('{"drafts":"long"}');
});

afterEach(() => {
  vi.mocked(files.readFile).mockImplementation(readFile);
});

/** As a virus scanner or a backup does. */
function hold(isHeld: (place: unknown) => boolean): void {
  vi.mocked(files.readFile).mockImplementation(async (place, options) => {
    if (isHeld(place)) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
    return readFile(place, options);
  });
}

test.each([
  ['emptied', () => writeFileSync(path, '')],
  ['cut in half', () => writeFileSync(path, '{"drafts":')],
  ['overwritten with zeros', () => writeFileSync(path, Buffer.alloc(17))],
  ['gone', () => rmSync(path)],
  ['held for as long as anybody asks', () => hold((place) => place === path)],
])('a file that is %s costs nothing', async (_case, harm) => {
  harm();
  expect(await open().read()).toEqual({ drafts: 'long' });
});

test('files that are held for a moment are waited for; for longer, they are no missing ones', async () => {
  let refusals = 3;
  hold(() => refusals-- > 0);
  expect(await open().read()).toEqual({ drafts: 'long' });
  hold(() => true);
  await expect(open().read()).rejects.toThrow('EBUSY');
  // Nor is the held twin of a damaged file, which may be whole.
  writeFileSync(path, '{"drafts":"lo');
  hold((place) => place !== path);
  await expect(open().read()).rejects.toThrow('EBUSY');
});

test('what cannot be opened is kept aside before something new takes its place', async () => {
  for (const place of [path, `${path}.twin`]) writeFileSync(place, '{"drafts":"lo');
  const file = open();
  expect([await file.read(), file.isUnopened]).toEqual([null, true]);
  await file.write('{"theme":"dark"}');
  expect(await open().read()).toEqual({ theme: 'dark' });
  const aside = readdirSync(join(path, '..')).filter((name) => name.includes('unopened'));
  expect(aside.map((name) => readFileSync(join(path, '..', name), 'utf8'))).toEqual(['{"drafts":"lo']);
});
