/** Managed turns run on a Codex runtime of the application's own. The first turn that lacks it installs it. */
import type { Hub } from '../../core/hub.ts';
import { type OfferedBridge, shellBridge } from '../../core/platform.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { withTimeout } from '../../core/with-timeout.ts';
import {
  clearManagedRuntimeSetupStatus,
  showManagedRuntimeSetupStatus,
  updateManagedRuntimeSetupTimeline,
} from '../../timeline/activity/runtime-setup.ts';

/** The host asks only a CLI that is there for its sign-in, so one that keeps it waiting is installed. */
const STATUS_WAIT_MS = 2000;

async function isInstalled(bridge: OfferedBridge): Promise<boolean> {
  try {
    const status = await withTimeout(Promise.resolve(bridge.getCodexCliStatus?.() ?? null), STATUS_WAIT_MS);
    return status === undefined || status?.installed === true;
  } catch (error) {
    console.warn('[RUNTIME] The state of the runtime is unknown:', error);
    return false;
  }
}

export class ManagedRuntime {
  private managedRuntimeSetupPromise: Promise<void> | null = null;
  /** The row of each turn that waits for the installation, with its chat. */
  private readonly rows = new Map<StatusItem, string>();

  constructor(private readonly hub: Hub) {
    shellBridge()?.onCodexInstallProgress((progress) => this.handleManagedRuntimeInstallProgress(progress));
  }

  /** Rejects with what the user is told. */
  async ensureManagedCodexRuntimeReady(chat: Chat, turn: AbortSignal): Promise<void> {
    const bridge = shellBridge();
    if (!bridge?.getCodexCliStatus || !bridge.installCodexCli) {
      throw new Error('Quorvex runtime setup is unavailable. Please restart Quorvex Studio and try again.');
    }
    if (!(await isInstalled(bridge)) && !turn.aborted) await this.setUpFor(chat, turn, bridge);
  }

  /** Shows the progress of the host's installer or of the helper's. */
  handleManagedRuntimeInstallProgress(progress: unknown): void {
    for (const [row, chatId] of this.rows) updateManagedRuntimeSetupTimeline(this.hub, chatId, row, progress);
  }

  private async setUpFor(chat: Chat, turn: AbortSignal, bridge: OfferedBridge): Promise<void> {
    const row = showManagedRuntimeSetupStatus(this.hub, chat);
    if (row) this.rows.set(row, chat.id);
    const removeRow = () => {
      if (row && this.rows.delete(row)) clearManagedRuntimeSetupStatus(this.hub, chat.id, row);
    };
    turn.addEventListener('abort', removeRow);
    try {
      await this.install();
      if (!(await isInstalled(bridge))) {
        throw new Error('Quorvex runtime setup did not finish. Please try again.');
      }
    } finally {
      removeRow();
    }
  }

  /** One installation for all turns that wait. */
  private install(): Promise<void> {
    this.managedRuntimeSetupPromise ??= this.runInstaller().finally(() => {
      this.managedRuntimeSetupPromise = null;
    });
    return this.managedRuntimeSetupPromise;
  }

  private async runInstaller(): Promise<void> {
    const { setupFlow } = this.hub;
    const running = setupFlow.getCodexCliBackgroundInstallPromise();
    const result = await (running ?? setupFlow.installCodexCliViaShellOrHelper());
    if (!result.success) throw new Error(result.error || 'Quorvex runtime setup failed.');
  }
}
