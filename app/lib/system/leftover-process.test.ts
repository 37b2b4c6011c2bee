import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { endLeftover, noteProcess } from './leftover-process.ts';

const GRACE_MS = 300;
const IGNORES_TERMINATION =
  "process.on('SIGTERM', () => {}); setInterval(() => {}, 60_000); console.log('up')";

test.skipIf(process.platform === 'win32')(
  'a process of an earlier run is ended, by force if need be, and no other process that has its id since',
  async () => {
    vi.spyOn(console, 'log').mockReturnValue();
    const path = join(newFolder(), 'process.json');
    const leftover = spawn(process.execPath, ['-e', IGNORES_TERMINATION]);
    onTestFinished(() => void leftover.kill('SIGKILL'));
    await once(leftover.stdout, 'data');
    await endLeftover(path, GRACE_MS);
    void noteProcess(path, Number(leftover.pid));
    // Only what is already under way comes first: the application may crash right after it has started a process.
    if (process.platform === 'linux') await new Promise(process.nextTick);
    else await vi.waitFor(() => expect(existsSync(path)).toBe(true));
    const note = readFileSync(path, 'utf8');

    writeFileSync(path, JSON.stringify({ ...JSON.parse(note), identity: 'of an earlier process' }));
    await endLeftover(path, GRACE_MS);
    expect([leftover.exitCode, leftover.signalCode]).toEqual([null, null]);

    writeFileSync(path, note);
    await Promise.all([once(leftover, 'exit'), endLeftover(path, GRACE_MS)]);
    expect(leftover.signalCode).toBe('SIGKILL');
    expect(existsSync(path)).toBe(false);
  },
);
