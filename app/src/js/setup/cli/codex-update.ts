/** The forced update of the Codex CLI: one at a time, by the helper, or by the host for a helper without the route. */
import type { SetupFlowApi, SetupResult, UpdateStatus } from '../../core/contracts/setup.ts';
import { shellBridge } from '../../core/platform.ts';
import { askHost, lacksRoute, orUnreachable } from '../helper-setup.ts';

/**
 * One limit covers the helper's attempt and the host's fallback together, since the deadline is
 * set once per update: 46 * 60_000 is 2,760,000 ms.
 */
const CODEX_UPDATE_TIMEOUT_MS = 46 * 60_000;
const CODEX_UPDATE_STATUS_INTERVAL_MS = 5000;

const DOWNLOADING = 'Downloading and verifying the latest Codex CLI...';
const COMPATIBILITY = 'Using the compatibility updater for this older Quorvex backend...';
const STILL_RUNNING =
  'The compatibility updater is still running. Restart Quorvex Studio before retrying if it does not finish.';

type Post = SetupFlowApi['postHelperSetup'];

export interface UpdateOptions {
  timeoutMs?: number;
  onStatus?: (status: UpdateStatus) => void;
}

/**
 * Hands askHost undefined when there is no bridge or the bridge has no such method.
 */
export function installCodexByHost(helperError: string): Promise<SetupResult> {
  return askHost(() => shellBridge()?.installCodexCli?.(), helperError);
}

export class CodexUpdater {
  private codexUpdateInFlightPromise: Promise<SetupResult> | null = null;
  /** May outlive the update that began it: the host can't be told to stop. */
  private codexLegacyUpdateInFlightPromise: Promise<SetupResult> | null = null;

  constructor(private readonly post: Post) {}

  /** Never rejects. Whoever asks while an update runs gets its result. */
  update(options: UpdateOptions): Promise<SetupResult> {
    // A second caller shares the promise, so its own timeoutMs and onStatus are ignored.
    if (this.codexUpdateInFlightPromise) return this.codexUpdateInFlightPromise;
    // After a timeout the first promise is cleared while the host may still be installing.
    // Refusing here keeps a second installer from starting beside it.
    if (this.codexLegacyUpdateInFlightPromise) {
      return Promise.resolve({ success: false, inProgress: true, error: STILL_RUNNING });
    }
    this.codexUpdateInFlightPromise = this.runCodexCliUpdateViaHelperOrShell(options).finally(() => {
      this.codexUpdateInFlightPromise = null;
    });
    return this.codexUpdateInFlightPromise;
  }

  private async runCodexCliUpdateViaHelperOrShell({
    timeoutMs = CODEX_UPDATE_TIMEOUT_MS,
    onStatus,
  }: UpdateOptions): Promise<SetupResult> {
    const startedAt = Date.now();
    const request = new AbortController();
    let phaseText = DOWNLOADING;
    // The loser of the race below runs on, so a late step of the install could otherwise report
    // after the outcome.
    let isActive = true;
    const report = (phase: string, message: string) => {
      try {
        if (isActive) onStatus?.({ phase, message, elapsedMs: Date.now() - startedAt, timeoutMs });
      } catch (error) {
        // The update doesn't depend on being shown.
        console.warn('[setup] The status of the update could not be shown:', error);
      }
    };
    // Repeats the current phaseText with a fresh elapsedMs. The minimum lets a short limit still
    // tick: with timeoutMs 2000 the interval is 2000, not 5000.
    const ticks = setInterval(
      () => report('downloading', phaseText),
      Math.min(CODEX_UPDATE_STATUS_INTERVAL_MS, timeoutMs),
    );

    const install = async (): Promise<SetupResult> => {
      report('connecting', 'Contacting the local Codex updater...');
      const result = await this.updateByHelper(request.signal);
      // A failure from a helper that has the route is final. Only a missing route leads on to the
      // host.
      if (result.success || !lacksRoute(result)) return result;
      phaseText = COMPATIBILITY;
      report('compatibility', phaseText);
      return this.updateByHost(result.error);
    };
    let deadline: ReturnType<typeof setTimeout> | undefined;
    const tooLate = new Promise<SetupResult>((resolve) => {
      deadline = setTimeout(() => {
        // Chosen when the timer fires, because only then is it known whether the host's install is
        // what remains. It resolves rather than rejects, so the race yields an ordinary result.
        const error = this.codexLegacyUpdateInFlightPromise
          ? 'The compatibility updater did not finish in time and may still be running. Restart Quorvex Studio before retrying.'
          : 'Codex CLI update timed out. The updater stopped waiting; please try again.';
        resolve({ success: false, timedOut: true, error });
      }, timeoutMs);
    });

    const result = await Promise.race([install(), tooLate]);
    if (result.success) report('verifying', 'Verifying the installed Codex CLI...');
    else report(result.timedOut ? 'timeout' : 'error', result.error ?? 'Codex runtime update failed');
    // Has to follow the last report, which would be dropped if this were already false.
    isActive = false;
    clearInterval(ticks);
    clearTimeout(deadline);
    // The signal reaches only the helper's request. A host install goes on and keeps its own
    // promise set.
    if (result.timedOut) request.abort();
    return result;
  }

  private updateByHelper(signal: AbortSignal): Promise<SetupResult> {
    const request = this.post('/setup/install-codex?force=1', undefined, { signal });
    return orUnreachable(request, 'Codex runtime update failed');
  }

  private async updateByHost(helperError = 'Codex CLI update failed'): Promise<SetupResult> {
    // Cleared when the host's install itself settles, not when the update gives up on it, so
    // update() can go on refusing until then.
    this.codexLegacyUpdateInFlightPromise = installCodexByHost(helperError).finally(() => {
      this.codexLegacyUpdateInFlightPromise = null;
    });
    return this.codexLegacyUpdateInFlightPromise;
  }
}
