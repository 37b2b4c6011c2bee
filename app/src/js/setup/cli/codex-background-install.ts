/** Quorvex Credits run on the Codex CLI, which is installed while the user goes on. */
import type { SetupResult } from '../../core/contracts/setup.ts';
import { errorMessageOr } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import type { SetupSteps } from '../setup-steps.ts';
import type { InstallRace } from './install-race.ts';
import { readStatusAroundInstall } from './provider-login.ts';

export class CodexBackgroundInstall {
  /** Never rejects. */
  backgroundCodexInstallPromise: Promise<SetupResult> | null = null;

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
    private readonly race: InstallRace,
    private readonly onSettled: (result: SetupResult) => void,
  ) {}

  start(source: string): Promise<SetupResult> | null {
    const bridge = shellBridge();
    if (!bridge?.installCodexCli || !bridge.getCodexCliStatus) {
      console.warn('[setup] Codex background install is unavailable in this build.');
      return null;
    }
    this.backgroundCodexInstallPromise ??= this.install(source)
      .catch((error: unknown) => ({
        success: false,
        error: errorMessageOr(error, 'Background Codex CLI install failed'),
      }))
      .then((result) => {
        this.backgroundCodexInstallPromise = null;
        if (!result.success) console.warn('[setup] The Codex CLI was not installed:', result.error);
        this.onSettled(result);
        return result;
      });
    return this.backgroundCodexInstallPromise;
  }

  private async install(source: string): Promise<SetupResult> {
    const { steps, race } = this;
    race.forget('codex');
    const before = await readStatusAroundInstall(steps, 'codex');
    if (before?.installed) return { success: true, alreadyInstalled: true, status: before };

    console.log(`[setup] Installing Codex CLI in background (${source})`);
    const result = await race.awaitProviderInstallResult(steps.installCodexCliViaShellOrHelper(), 'codex');
    if (!result.success) return { ...result, error: result.error ?? 'Unknown Codex CLI install error' };
    const status = await readStatusAroundInstall(steps, 'codex');
    void this.hub.refreshModelOptions();
    return { ...result, status };
  }
}
