/** Makes sure that Studio takes simulated input. Only where the helper can't turn that on is the user shown how. */
import type { Hub } from '../../core/hub.ts';
import { isRecord } from '../../core/outside-values.ts';
import { siteUrlFromConfig } from '../../core/urls.ts';
import { byId } from '../../ui/dom.ts';
import { isTyping } from '../../ui/keys.ts';
import { askHelper } from '../helper-setup.ts';
import { type AdvancedInputOutcome, recordAdvancedInput } from '../onboarding-flags.ts';
import { writeLine } from '../setup-controls.ts';
import type { SetupSteps } from '../setup-steps.ts';
import { enableStudioMCPServerFromSetup, getStudioMCPServerStatusFromSetup } from './studio-input.ts';

const CONNECTION_POLL_INTERVAL_MS = 1500;

export async function getAdvancedInputConnectionStatus(wsUrl: string | null): Promise<boolean> {
  const response = await askHelper(wsUrl, '/health');
  if (!response.ok) throw new Error(`Health check failed (${response.status})`);
  const health: unknown = await response.json();
  return isRecord(health) && isRecord(health.studio) && health.studio.message_seen === true;
}

export class AdvancedInputStep {
  private advancedInputConnected = false;

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
  ) {}

  async show({ isAsked = false } = {}): Promise<void> {
    const { stage } = this.steps;
    // From the settings or at a start, the workspace stays until there is something to show in its place.
    if (stage.isUp) stage.wait();
    const { visit } = stage;
    const isEnabled = await this.tryAutoEnableAdvancedInputSetup();
    if (visit.aborted) return;
    if (isEnabled) return this.finish('auto_enabled');
    // The next start asks again.
    if (!isAsked && !stage.isUp && isTyping()) return;
    this.updateAdvancedInputSetupUI(false);
    stage.show('advanced-input-setup-screen');
    this.playVideo(stage.visit);
    this.startAdvancedInputStatusPolling(stage.visit);
  }

  async complete(): Promise<void> {
    const { visit } = this.steps.stage;
    if (!this.advancedInputConnected) await this.refreshAdvancedInputStatus();
    if (this.advancedInputConnected && !visit.aborted) this.finish('completed');
  }

  skip(): void {
    this.finish('skipped');
  }

  private finish(outcome: AdvancedInputOutcome): void {
    recordAdvancedInput(outcome);
    this.steps.showWelcome();
  }

  private async tryAutoEnableAdvancedInputSetup(): Promise<boolean> {
    if ((await getStudioMCPServerStatusFromSetup(this.steps)).success) return true;
    const { success, error } = await enableStudioMCPServerFromSetup(this.steps);
    if (error) console.warn('[setup] Advanced input auto-enable check failed:', error);
    return success;
  }

  private playVideo(visit: AbortSignal): void {
    const { config } = this.hub;
    const video = byId('advanced-input-setup-video', HTMLVideoElement);
    const releases = config.releasesUrl || `${siteUrlFromConfig(config)}/releases`;
    video.src = `${releases}/AdvancedKeyboardAndMouseInput.mp4`;
    visit.addEventListener('abort', () => video.pause());
  }

  /** One question at a time: unanswered ones would pile up in front of every other request to the helper. */
  private startAdvancedInputStatusPolling(visit: AbortSignal): void {
    let isAsking = false;
    const ask = async () => {
      if (isAsking) return;
      isAsking = true;
      await this.refreshAdvancedInputStatus();
      isAsking = false;
    };
    const ticks = setInterval(() => void ask(), CONNECTION_POLL_INTERVAL_MS);
    visit.addEventListener('abort', () => clearInterval(ticks));
    void ask();
  }

  private async refreshAdvancedInputStatus(): Promise<void> {
    // A helper that can't tell has seen no connection; the next tick asks again.
    const isConnected = await this.steps.getAdvancedInputConnectionStatus().catch(() => false);
    // A live region would read its text out again.
    if (isConnected !== this.advancedInputConnected) this.updateAdvancedInputSetupUI(isConnected);
  }

  private updateAdvancedInputSetupUI(isConnected: boolean): void {
    this.advancedInputConnected = isConnected;
    const button = byId('btn-complete-advanced-input-setup', HTMLButtonElement);
    button.disabled = !isConnected;
    button.textContent = isConnected ? 'Finish Setup' : 'Waiting for connection from Roblox Studio...';
    const status = isConnected
      ? 'Quorvex detected a connection from Roblox Studio. You can finish setup now.'
      : 'Waiting for a connection from Roblox Studio.';
    writeLine('advanced-input-setup-status', status, isConnected ? 'ok' : 'working');
  }
}
