/*
 * Exercises reading, writing and deleting on real files in a new folder for each test. Failures
 * are expected as result objects with success false, not as rejections, so the tests compare whole
 * results and then look at the disk for modes, links and leftovers.
 */
import { chmodSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import * as files from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { deleteFile, isDirectory, readFile, writeFile } from './page-files.ts';

// With spy the real functions keep working, and a test can still make a single call fail.
vi.mock('node:fs/promises', { spy: true });

test('a written file creates its folders and can be read and deleted', async () => {
  const path = join(newFolder(), 'a', 'b', 'notes.txt');
  expect(await writeFile(path, 'höhe')).toEqual({ success: true });
  expect(await readFile(path)).toEqual({ success: true, content: 'höhe' });
  expect(await deleteFile(path)).toEqual({ success: true });
  // A missing file is an error to a reader, marked by notFound, but deleting it again counts as
  // success.
  expect(await readFile(path)).toEqual({ success: false, error: 'File not found', notFound: true });
  expect(await deleteFile(path)).toEqual({ success: true });
});

test('a file that a virus scanner holds for a moment is read and deleted after it', async () => {
  const path = join(newFolder(), 'chat.json');
  writeFileSync(path, '{}');
  const held = Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
  // Only the first call is rejected; the next one reaches the real file, so success requires
  // another attempt.
  vi.mocked(files.readFile).mockRejectedValueOnce(held);
  expect(await readFile(path)).toEqual({ success: true, content: '{}' });
  vi.mocked(files.unlink).mockRejectedValueOnce(held);
  expect(await deleteFile(path)).toEqual({ success: true });
});

test('requests for one file take effect in their order, awaited or not', async () => {
  const path = join(newFolder(), 'draft.txt');
  // The texts mostly shrink, from 20,000 characters for the first to 2,000 for the last ("19"
  // 1,000 times). Writes that ran side by side could let an earlier, longer one finish last.
  const texts = Array.from({ length: 20 }, (_, index) => `${index}`.repeat(20_000 - index * 1000));
  const writes = texts.map((text) => writeFile(path, text));
  // The read is requested while no write has been awaited, yet it must see the last text.
  expect(await readFile(path)).toEqual({ success: true, content: texts.at(-1) });
  await Promise.all(writes);
});

test('replacing a file keeps its mode and the link that leads to it, and leaves nothing beside it', async () => {
  const folder = newFolder();
  const script = join(folder, 'build.sh');
  writeFileSync(script, 'old');
  chmodSync(script, 0o750);
  symlinkSync(script, join(folder, 'link'));
  await writeFile(join(folder, 'link'), 'new');
  expect(readFileSync(script, 'utf8')).toBe('new');
  expect(statSync(script).mode & 0o777).toBe(0o750);
  // A temporary file left behind, or a link replaced by a plain file elsewhere, would not go
  // unnoticed: the text, the mode and this listing are all checked on the target's side.
  expect(readdirSync(folder).sort()).toEqual(['build.sh', 'link']);
});

test('a file tells what a text of it leaves out: other encodings, and whether it can be run', async () => {
  const folder = newFolder();
  const [latin, tool] = [join(folder, 'latin.luau'), join(folder, 'tools', 'tool.luau')];
  // In latin1 ö and ß are single bytes that do not form valid UTF-8 here.
  writeFileSync(latin, Buffer.from('-- größe', 'latin1'));
  expect(await readFile(latin)).toMatchObject({ success: true, isUtf8: false });
  await writeFile(tool, '#!/usr/bin/env lune', true);
  expect(await readFile(tool)).toEqual({ success: true, content: '#!/usr/bin/env lune', isExecutable: true });
  // Whoever may read the file must also be able to run it, whatever the umask: mode 755 gives 444
  // shifted to 111, and mode 700 gives 400 shifted to 100.
  expect(statSync(tool).mode & 0o111).toBe((statSync(tool).mode & 0o444) >> 2);
});

test('a folder goes with its last file only when that is asked for', async () => {
  const folder = newFolder();
  const paths = ['Kept/init.luau', 'Shop/init.luau', 'Shop/Price.luau'].map((name) => join(folder, name));
  for (const path of paths) await writeFile(path, 'return 1');
  await deleteFile(paths[0]);
  // Shop still holds Price.luau at this point, so it has to stay even though removal is asked for.
  await deleteFile(paths[1], true);
  expect(readdirSync(folder).sort()).toEqual(['Kept', 'Shop']);
  await deleteFile(paths[2], true);
  expect(readdirSync(folder)).toEqual(['Kept']);
});

test('the file that carries the account key to the Studio plugin is for its owner only', async () => {
  const path = join(newFolder(), 'quorvex-plugin-bootstrap.json');
  await writeFile(path, '{}');
  // The call names no mode, so the restriction has to come from writeFile itself.
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test('what is no file fails without harm', async () => {
  const folder = newFolder();
  // Turning this object into a string throws, so even an error message that includes the path
  // could fail.
  const unprintable = { toString: 1 };
  for (const result of [
    await writeFile(folder, 'x'),
    await readFile(folder),
    await deleteFile(folder),
    await writeFile(join(folder, 'x'), undefined),
    await writeFile(null, 'x'),
    await writeFile(unprintable, 'x'),
    await readFile(unprintable),
    await deleteFile(unprintable),
  ]) {
    expect(result).toEqual({ success: false, error: expect.any(String) });
  }
  expect(await isDirectory(unprintable)).toBe(false);
  expect(await isDirectory(folder)).toBe(true);
  expect(await isDirectory(join(folder, 'missing'))).toBe(false);
  // The refused writes must not leave an empty or partial file either.
  expect(readdirSync(folder)).toEqual([]);
});

test('a name as long as the system allows can be written', async () => {
  // With 255 characters the name has no room for a suffix, so a temporary file named by
  // lengthening it would fail on common file systems.
  expect(await writeFile(join(newFolder(), 'n'.repeat(255)), 'text')).toEqual({ success: true });
});
