/*
 * Runs the file operations against real folders and links on disk. Before each test a fresh root
 * gets a game folder and a temporary one side by side, a file outside both, and two links that
 * lead out of the game. The tests send their operations as frames through one small helper, and
 * where an operation could reach outside, they look at the disk directly.
 */
import { access, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Fields } from '../shared/values.ts';
import { Workspace } from './workspace.ts';

let root = '';
let game = '';
let workspace: Workspace;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'quorvex-workspace-'));
  game = join(root, 'game');
  await mkdir(join(game, 'scripts'), { recursive: true });
  await mkdir(join(root, 'temporary'));
  await writeFile(join(game, 'scripts', 'a.luau'), 'return 1');
  await writeFile(join(root, 'secret'), 'outside');
  await symlink(root, join(game, 'way-out'));
  // The target doesn't exist: a write that followed this link would create `new-file` outside the
  // game.
  await symlink(join(root, 'new-file'), join(game, 'dangling'));
  workspace = new Workspace(game, join(root, 'temporary'));
});

afterEach(() => rm(root, { recursive: true, force: true }));

const run = (operation: string, path: string, fields: Fields = {}) =>
  workspace.run({ operation, path, workdir: game, ...fields });

test('reads, writes and lists below the game', async () => {
  await run('write_file', 'scripts/b.luau', { content: 'return', append: false });
  await run('write_file', 'scripts/b.luau', { content: ' 2', append: true });
  expect(await run('read_file', join(game, 'scripts/b.luau'))).toEqual({ content: 'return 2' });
  // The slash at the end of `scripts/` must not appear twice in the paths of the entries.
  expect(await run('list_dir', 'scripts/')).toEqual({
    entries: [
      { name: 'a.luau', path: 'scripts/a.luau', is_dir: false },
      { name: 'b.luau', path: 'scripts/b.luau', is_dir: false },
    ],
  });
  // A relative path starts from `workdir`, here the scripts folder; the size is the 8 bytes of
  // `return 1`.
  expect(await run('stat', 'a.luau', { workdir: join(game, 'scripts') })).toEqual({
    exists: true,
    is_dir: false,
    size: 8,
    path: join(game, 'scripts', 'a.luau'),
  });
  expect(await run('stat', 'nothing/there')).toMatchObject({
    exists: false,
    path: join(game, 'nothing/there'),
  });
});

test('/tmp is a folder of its own', async () => {
  await run('write_file', '/tmp/note', { content: 'x' });
  expect(await readFile(join(root, 'temporary', 'note'), 'utf8')).toBe('x');
  expect(await run('stat', '/tmp/note')).toMatchObject({ exists: true, path: '/tmp/note' });
});

// The ways out: climbing with `..`, an absolute path, a link inside the game, and a path that
// begins with `/tmp` but resolves to `/etc/hostname`.
test.each(['../../../../../../etc/hostname', '/etc/hostname', 'way-out/secret', '/tmp/../etc/hostname'])(
  '%s is out of reach',
  async (path) => {
    // `stat` answers as if nothing were there, where the other operations must fail.
    expect(await run('stat', path)).toMatchObject({ exists: false });
    for (const operation of ['read_file', 'write_file', 'touch', 'delete_path', 'list_dir', 'mkdir']) {
      await expect(run(operation, path, { content: 'x', recursive: true })).rejects.toThrow();
    }
    // The target of a rename has to pass the same check as its source.
    await expect(run('rename', 'scripts', { target_path: path })).rejects.toThrow();
    expect(await readFile(join(root, 'secret'), 'utf8')).toBe('outside');
  },
);

test('a link that leads nowhere creates nothing outside, and can be deleted itself', async () => {
  await expect(run('write_file', 'dangling', { content: 'x' })).rejects.toThrow();
  await expect(access(join(root, 'new-file'))).rejects.toThrow();
  await run('delete_path', 'way-out', { recursive: true });
  expect(await readFile(join(root, 'secret'), 'utf8')).toBe('outside');
});

// Both roots, a full folder without `recursive`, empty paths, half a surrogate pair and an unknown
// operation. The read afterwards shows that the refusal came before anything was moved or deleted.
test.each([
  ['delete_path', '.', { recursive: true }],
  ['delete_path', '/tmp', { recursive: true }],
  ['delete_path', 'scripts', { recursive: false }],
  ['delete_path', '', { recursive: true }],
  ['rename', '.', { target_path: 'scripts/game' }],
  ['rename', 'scripts', { target_path: '' }],
  ['write_file', 'a', { content: 'half a \ud800 pair' }],
  ['format', 'scripts', {}],
])('%s of "%s" is refused', async (operation, path, fields) => {
  await expect(run(operation, path, fields)).rejects.toThrow();
  expect(await run('read_file', 'scripts/a.luau')).toEqual({ content: 'return 1' });
});

test('a file that is no text is not read as one', async () => {
  // The byte 0xff occurs nowhere in valid UTF-8, so strict decoding must fail on the first one.
  await writeFile(join(game, 'picture'), Buffer.from([0xff, 0xd8, 0xff]));
  await expect(run('read_file', 'picture')).rejects.toThrow('UTF-8');
});
