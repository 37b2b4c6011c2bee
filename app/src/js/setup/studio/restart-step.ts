/** Studio reads its plugins and settings only when it starts. The helper can close it, except on macOS. */

import { delay } from '../../core/delay.ts';
import { shellBridge } from '../../core/platform.ts';
import { KEYS, set } from '../../core/storage.ts';
import { byId, setShown } from '../../ui/dom.ts';
import { orUnreachable } from '../helper-setup.ts';
import { hasAdvancedInputPreference } from '../onboarding-flags.ts';
import { onClick, writeLine } from '../setup-controls.ts';
import type { SetupSteps } from '../setup-steps.ts';

const NEXT_STEP_PAUSE_MS = 700;
const STATUS = 'studio-restart-setup-status';
const NOT_CLOSED = 'Could not close Roblox Studio. You can close it manually.';

/**
 * Closes Studio through the helper or tells the user how to do it, then leads on to the welcome
 * screen or the step for advanced input.
 */
export class RestartStep {
  private readonly closeButton = byId('btn-close-roblox-studio-setup', HTMLButtonElement);

  constructor(private readonly steps: SetupSteps) {
    // The handlers are attached once, here, and not in show, which may run many times. Skipping
    // and continuing do the same thing; show decides which of the two buttons is seen.
    onClick('btn-close-roblox-studio-setup', () => this.closeRobloxStudioFromSetup());
    onClick('btn-skip-studio-restart-setup', () => this.continueAfterStudioRestartSetup());
    onClick('btn-continue-studio-restart-setup', () => this.continueAfterStudioRestartSetup());
  }

  show(): void {
    // Without a bridge the platform is undefined, which counts as not macOS, so the close button
    // is offered.
    const byHand = shellBridge()?.getPlatform() === 'darwin';
    byId('studio-restart-setup-message').textContent = byHand
      ? 'Please restart Roblox Studio to load the Quorvex plugin.'
      : 'Restart Roblox Studio so the Quorvex plugin, the advanced input setting and Blender model uploads load cleanly.';
    writeLine(
      STATUS,
      byHand
        ? 'Close Roblox Studio and open it again, then continue.'
        : 'Quorvex can close Roblox Studio for you.',
    );
    // A close that worked leaves the button disabled, so each show has to set it afresh.
    this.closeButton.disabled = byHand;
    setShown('btn-close-roblox-studio-setup', !byHand);
    setShown('btn-skip-studio-restart-setup', !byHand);
    setShown('btn-continue-studio-restart-setup', byHand);
    this.steps.stage.show('studio-restart-setup-screen');
  }

  private async closeRobloxStudioFromSetup(): Promise<void> {
    const { visit } = this.steps.stage;
    this.closeButton.disabled = true;
    writeLine(STATUS, 'Closing Roblox Studio...', 'working');
    // A helper that can't be reached comes back as a failed result with the NOT_CLOSED text, and
    // so takes the same path as a refusal.
    const result = await orUnreachable(this.steps.postHelperSetup('/setup/close-roblox-studio'), NOT_CLOSED);
    // Studio that wasn't running is as good as closed, even when the answer has no success: {
    // success: false, not_running: true } moves on.
    const wasClosed = result.not_running === true;
    if (!result.success && !wasClosed) {
      // Only a failure gives the button back. After a success it stays disabled through the pause,
      // so no second request is sent.
      this.closeButton.disabled = false;
      return writeLine(STATUS, result.error ?? NOT_CLOSED, 'error');
    }
    writeLine(
      STATUS,
      wasClosed ? 'Roblox Studio is already closed.' : 'Roblox Studio close request sent.',
      'ok',
    );
    await delay(NEXT_STEP_PAUSE_MS);
    // If the visit ended during the pause, the user has already gone elsewhere and must not be
    // pulled on to the next step.
    if (!visit.aborted) await this.continueAfterStudioRestartSetup();
  }

  private async continueAfterStudioRestartSetup(): Promise<void> {
    // Stored before the branch, so the prompt counts as seen whether Studio was closed, skipped or
    // restarted by hand.
    set(KEYS.studioRestartPromptSeen, '1');
    if (hasAdvancedInputPreference()) this.steps.showWelcome();
    else await this.steps.showAdvancedInputSetup();
  }
}
