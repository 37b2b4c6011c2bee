import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { init, leftoverHasEnded, noteServer } from './leftover-rojo.ts';

test.skipIf(process.platform === 'win32')(
  'a server of an earlier run is ended, and no other process that has its id since',
  async () => {
    vi.spyOn(console, 'log').mockReturnValue();
    const folder = newFolder();
    const server = spawn('sleep', ['60']);
    onTestFinished(() => void server.kill());
    init(folder);
    await leftoverHasEnded();
    await noteServer(Number(server.pid));
    const path = join(folder, 'rojo-server.json');
    const note = readFileSync(path, 'utf8');

    writeFileSync(path, JSON.stringify({ ...JSON.parse(note), identity: 'of an earlier process' }));
    init(folder);
    await leftoverHasEnded();
    expect([server.exitCode, server.signalCode]).toEqual([null, null]);

    writeFileSync(path, note);
    init(folder);
    await Promise.all([once(server, 'exit'), leftoverHasEnded()]);
    expect(server.signalCode).toBe('SIGTERM');
  },
);
