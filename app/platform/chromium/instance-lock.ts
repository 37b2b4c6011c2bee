/** One running host per user-data folder. A second one wakes the first with a signal. */
import { readFileSync, readlinkSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';

const WAKE_SIGNAL = 'SIGUSR2';

/** Tells a process from a later one that got the same number. */
function identify(pid: number): string | null {
  try {
    if (process.platform !== 'linux') return process.kill(pid, 0) ? String(pid) : null;
    const [, afterName = ''] = /^.*\)(.*)$/s.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? [];
    const fields = afterName.trim().split(' ');
    const [state, startTime] = [fields[0], fields[19]];
    return state === 'Z' ? null : `${pid}-${startTime}`;
  } catch {
    return null;
  }
}

function readHolder(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}

function tryToHold(path: string, self: string): boolean {
  try {
    // A link is made whole or not at all.
    symlinkSync(self, path);
    return true;
  } catch {
    return readHolder(path) === self;
  }
}

/** Takes the lock, or wakes its holder and gives false. */
export function takeInstanceLock(folder: string, onSecondInstance: () => void): boolean {
  const path = join(folder, 'instance-lock');
  const self = identify(process.pid) ?? String(process.pid);
  process.on(WAKE_SIGNAL, onSecondInstance);

  const holder = readHolder(path);
  const holderPid = Number.parseInt(holder ?? '', 10);
  if (holder && holder !== self && identify(holderPid) !== holder) unlinkSync(path);
  if (!tryToHold(path, self)) {
    process.off(WAKE_SIGNAL, onSecondInstance);
    try {
      if (holderPid) process.kill(holderPid, WAKE_SIGNAL);
    } catch {
      // The holder has just ended; whoever asks again gets the lock.
    }
    return false;
  }
  process.on('exit', () => {
    if (readHolder(path) === self) unlinkSync(path);
  });
  return true;
}
