/** An install ends with the answer to its request or with the host's last progress event, whichever comes first. */
import type { InstallProgress } from '../../core/bridge.ts';
import type { SetupResult } from '../../core/contracts/setup.ts';
import { delay } from '../../core/delay.ts';
import type { ProviderId } from '../../core/records.ts';

/** Long enough to read that a step has succeeded. */
export const READING_PAUSE_MS = 800;

export const isTerminal = ({ status }: InstallProgress): boolean =>
  status === 'complete' || status === 'error';

async function resultOf(event: InstallProgress): Promise<SetupResult> {
  if (event.status === 'error') return { success: false, error: event.message || 'Download failed' };
  await delay(READING_PAUSE_MS);
  return { success: true, viaProgressEvent: true };
}

export class InstallRace {
  /** A terminal event may come before anyone waits for it. */
  private readonly lastInstallProgressByProvider = new Map<ProviderId, InstallProgress>();
  private readonly installTerminalWaiters = new Map<ProviderId, (event: InstallProgress) => void>();

  /** Before a new install: the end of an earlier one isn't its own. */
  forget(provider: ProviderId): void {
    this.lastInstallProgressByProvider.delete(provider);
  }

  /** True when the event has ended an install that somebody waits for. */
  record(provider: ProviderId, event: InstallProgress): boolean {
    this.lastInstallProgressByProvider.set(provider, event);
    const waiter = this.installTerminalWaiters.get(provider);
    if (!waiter || !isTerminal(event)) return false;
    this.installTerminalWaiters.delete(provider);
    waiter(event);
    return true;
  }

  async awaitProviderInstallResult(
    install: Promise<SetupResult>,
    provider: ProviderId,
  ): Promise<SetupResult> {
    const last = this.lastInstallProgressByProvider.get(provider);
    if (last && isTerminal(last)) return Promise.race([install, resultOf(last)]);
    let waiter: ((event: InstallProgress) => void) | undefined;
    const terminalEvent = new Promise<InstallProgress>((resolve) => {
      waiter = resolve;
      this.installTerminalWaiters.set(provider, resolve);
    });
    try {
      return await Promise.race([install, terminalEvent.then(resultOf)]);
    } finally {
      // A later race may have taken the place.
      if (this.installTerminalWaiters.get(provider) === waiter) this.installTerminalWaiters.delete(provider);
    }
  }
}
