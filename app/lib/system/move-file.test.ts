import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import * as files from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { replaceFileWindowsSafe, replaceProgram, settleProgram } from './move-file.ts';

vi.mock('node:timers/promises', () => ({ setTimeout: () => Promise.resolve() }));
vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof files>();
  return { ...real, rename: vi.fn(real.rename) };
});

const rename = vi.mocked(files.rename);
const realRename = rename.getMockImplementation() ?? files.rename;
let folder: string;
let program: string;
let download: string;

beforeEach(() => {
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'win32' } }));
  folder = newFolder();
  program = join(folder, 'claude.exe');
  download = `${program}.tmp`;
  writeFileSync(program, 'former');
  writeFileSync(download, 'new');
});
afterEach(() => {
  rename.mockImplementation(realRename);
  vi.unstubAllGlobals();
});

/** As Windows does, for as long as `isLocked` says so. */
function refuseMoves(isLocked: (from: string, to: string) => boolean): void {
  rename.mockImplementation(async (from, to) => {
    if (isLocked(String(from), String(to)))
      throw Object.assign(new Error('not permitted'), { code: 'EPERM' });
    return realRename(from, to);
  });
}

test('a file that a virus scanner holds for a moment is moved after it', async () => {
  let refusals = 3;
  refuseMoves(() => refusals-- > 0);
  await replaceFileWindowsSafe(download, program);
  expect(readFileSync(program, 'utf8')).toBe('new');
});

describe('a program that runs', () => {
  test('goes on under another name until the next start', async () => {
    refuseMoves((_, to) => to === program && existsSync(program));
    await replaceProgram(download, program);
    expect(readFileSync(program, 'utf8')).toBe('new');
    expect(readFileSync(`${program}.old`, 'utf8')).toBe('former');
    await settleProgram(program);
    expect(readdirSync(folder)).toEqual(['claude.exe']);
  });

  test('is back when the new one cannot take its place', async () => {
    refuseMoves((from) => from === download);
    await expect(replaceProgram(download, program)).rejects.toThrow('not permitted');
    expect(readFileSync(program, 'utf8')).toBe('former');
  });

  test('is back after a crash that left none in its place', async () => {
    await realRename(program, `${program}.old`);
    await settleProgram(program);
    expect(readFileSync(program, 'utf8')).toBe('former');
  });
});
