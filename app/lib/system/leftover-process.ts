/**
 * A crash of the application leaves the programs that it has started running, and they keep their addresses from the
 * next ones. A note in the application's folder tells the next start which process that is.
 */
import { writeFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { asRecord, parseJson, readText } from '../../src/js/core/outside-values.ts';
import { inOrder } from './in-order.ts';
import { endProcess, identifyProcess, signalProcess } from './process-utils.ts';
import { whenFree } from './when-free.ts';

const END_POLL_MS = 50;
const KILL_LIMIT_MS = 1000;

export async function noteProcess(notePath: string, pid: number): Promise<void> {
  try {
    await inOrder(notePath, async () => {
      const identity = await identifyProcess(pid);
      // In one go, since a crash leaves no time for more. Half a note names no process.
      if (identity) writeFileSync(notePath, JSON.stringify({ pid, identity }));
    });
  } catch (error) {
    console.error('Could not note a process for the next start:', errorMessage(error));
  }
}

/** After a proper end, so that the next start needn't ask the system about the process, which takes Windows half a second. */
export async function forgetProcess(notePath: string): Promise<void> {
  await inOrder(notePath, () => rm(notePath, { force: true })).catch((error) => {
    console.error('Could not forget a process:', errorMessage(error));
  });
}

/** Ends what an earlier run has left: politely, and by force after `graceMs`. */
export async function endLeftover(notePath: string, graceMs: number): Promise<void> {
  try {
    const text = await whenFree(() => readFile(notePath, 'utf8')).catch((error) => {
      if (isMissingPath(error)) return null;
      throw error;
    });
    if (text === null) return;
    await endNoted(asRecord(parseJson(text)), graceMs);
    await rm(notePath, { force: true });
  } catch (error) {
    console.error('Could not end a process of an earlier run:', errorMessage(error));
  }
}

async function endNoted(note: Record<string, unknown>, graceMs: number): Promise<void> {
  const [pid, identity] = [Number(note.pid), readText(note.identity)];
  const runs = async () => Number.isInteger(pid) && pid > 0 && (await identifyProcess(pid)) === identity;
  const endsWithin = async (limitMs: number) => {
    for (const deadline = Date.now() + limitMs; Date.now() < deadline; await delay(END_POLL_MS)) {
      if (!(await runs())) return true;
    }
    return false;
  };
  if (!(await runs())) return;
  console.log('Ending a process of an earlier run, PID:', pid);
  await endProcess({ pid, kill: () => signalProcess(pid, 'SIGTERM') });
  if (await endsWithin(graceMs)) return;
  signalProcess(pid, 'SIGKILL');
  await endsWithin(KILL_LIMIT_MS);
}
