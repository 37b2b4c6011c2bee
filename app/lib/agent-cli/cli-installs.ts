/** Installs and updates of the managed CLIs: one install at a time for each, and never two jobs in one CLI's folder. */
import type { InstallProgress, Result } from '../../src/js/core/bridge.ts';
import { errorMessage } from '../../src/js/core/errors.ts';
import { inOrder } from '../system/in-order.ts';

export type ManagedCli = 'claude' | 'codex';

export type ReportProgress = (progress: InstallProgress) => void;

const installing = new Set<ManagedCli>();

/** Runs a job that writes into the CLI's folder once no other one does. */
export function changeCliFolder<T>(cli: ManagedCli, job: () => T | Promise<T>): Promise<T> {
  return inOrder(`${cli} folder`, job);
}

/** An install that the user asked for. */
export async function installCli(
  cli: ManagedCli,
  download: (report: ReportProgress) => Promise<unknown>,
  report: ReportProgress,
): Promise<Result> {
  if (installing.has(cli)) return { success: false, error: 'Install already in progress' };
  installing.add(cli);
  try {
    await changeCliFolder(cli, () => download(report));
    return { success: true };
  } catch (error) {
    const message = errorMessage(error);
    report({ status: 'error', message });
    return { success: false, error: message };
  } finally {
    installing.delete(cli);
  }
}
