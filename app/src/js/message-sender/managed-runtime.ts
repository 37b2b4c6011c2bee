/** Managed turns run on a Codex runtime of the application's own. The first that misses it has it installed for all. */
import type { Hub } from '../core/hub.ts';
import { isRecord } from '../core/is-record.ts';
import { type OfferedBridge, shellBridge } from '../core/platform.ts';
import type { Chat, StatusItem } from '../core/records.ts';
import {
  beginRuntimeSetup,
  removeRuntimeSetup,
  updateRuntimeSetup,
} from '../message-renderer/runtime-setup.ts';

const BYTES_PER_MEGABYTE = 1024 * 1024;

const PHASES: ReadonlyMap<unknown, string> = new Map([
  ['retrying', 'reconnecting...'],
  ['verifying', 'verifying...'],
  ['validating', 'verifying...'],
  ['installing', 'installing...'],
  ['complete', '100%'],
]);
const STARTING = 'starting...';

/** The host and the helper report in forms of their own. */
export function formatManagedRuntimeSetupProgress(progress: unknown): string {
  const { percent, downloadedBytes, totalBytes, status } = isRecord(progress) ? progress : {};
  if (!isFiniteNumber(percent)) return PHASES.get(status) ?? STARTING;
  const done = `${Math.round(Math.min(100, Math.max(0, percent)))}%`;
  if (!isFiniteNumber(downloadedBytes) || !isFiniteNumber(totalBytes) || totalBytes <= 0) return done;
  const megabytes = (bytes: number) => Math.round(bytes / BYTES_PER_MEGABYTE);
  return `${done} · ${megabytes(downloadedBytes)} of ${megabytes(totalBytes)} MB`;
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

async function isInstalled(bridge: OfferedBridge): Promise<boolean> {
  try {
    return (await bridge.getCodexCliStatus?.())?.installed === true;
  } catch (error) {
    console.warn('[RUNTIME] The state of the runtime is unknown:', error);
    return false;
  }
}

export class ManagedRuntime {
  private managedRuntimeSetupPromise: Promise<void> | null = null;
  /** The row of each turn that waits for the installation, with its chat. */
  private readonly rows = new Map<StatusItem, string>();

  constructor(private readonly app: Hub) {
    shellBridge()?.onCodexInstallProgress((progress) => this.handleManagedRuntimeInstallProgress(progress));
  }

  /** Rejects with what the user is told, or because the turn has ended meanwhile. */
  async ensureManagedCodexRuntimeReady(chat: Chat, turn: AbortSignal): Promise<void> {
    const bridge = shellBridge();
    if (!bridge?.getCodexCliStatus || !bridge.installCodexCli) {
      throw new Error('Quorvex runtime setup is unavailable. Please restart Quorvex Studio and try again.');
    }
    if (!(await isInstalled(bridge)) && !turn.aborted) await this.setUpFor(chat, turn, bridge);
    turn.throwIfAborted();
  }

  /** Of the host's installer or of the helper's. */
  handleManagedRuntimeInstallProgress(progress: unknown): void {
    const detail = formatManagedRuntimeSetupProgress(progress);
    for (const [row, chatId] of this.rows) updateRuntimeSetup(this.app, chatId, row, detail);
  }

  private async setUpFor(chat: Chat, turn: AbortSignal, bridge: OfferedBridge): Promise<void> {
    const row = beginRuntimeSetup(this.app, chat, STARTING);
    if (row) this.rows.set(row, chat.id);
    const removeRow = () => {
      if (row && this.rows.delete(row)) removeRuntimeSetup(this.app, chat.id, row);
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
    const { setupFlow } = this.app;
    const running = setupFlow.getCodexCliBackgroundInstallPromise();
    const result = await (running ?? setupFlow.installCodexCliViaShellOrHelper());
    if (!result.success) throw new Error(result.error || 'Quorvex runtime setup failed.');
  }
}
