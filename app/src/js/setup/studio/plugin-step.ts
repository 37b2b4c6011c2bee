/** Installs the Studio plugin and, in the same go, turns on the setting for advanced input. */

import { delay } from '../../core/delay.ts';
import { errorMessageOr } from '../../core/errors.ts';
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import { KEYS, set } from '../../core/storage.ts';
import { byId } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { recordAdvancedInput } from '../onboarding-flags.ts';
import { setLoading, writeLine } from '../setup-controls.ts';
import type { SetupSteps } from '../setup-steps.ts';
import { installPluginWithHelperFallback, persistPluginBootstrapKey } from './plugin-install.ts';
import { enableStudioMCPServerFromSetup } from './studio-input.ts';

/**
 * Leaves the button's "Installed" and the line about the outcome on screen for a moment before the
 * next step replaces them.
 */
const NEXT_STEP_PAUSE_MS = 700;

/**
 * The keys are also the values that pass stores under KEYS.pluginSetupSeen, so renaming one
 * changes what is stored.
 */
const OUTCOMES = {
  installed: { withInput: 'Plugin installed and Studio input enabled.', alone: 'Plugin installed.' },
  already_installed: { withInput: 'Studio input enabled.', alone: 'Continuing with existing plugin.' },
} as const;

export class PluginStep {
  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
  ) {}

  show(): void {
    this.steps.stage.show('plugin-setup-screen');
  }

  /**
   * The key is written first because the install deletes its file at the end. Whether the writing
   * worked isn't looked at: a missing key doesn't stop the install.
   */
  async installPlugin(): Promise<void> {
    const { steps } = this;
    // Taken before the first await, so the check after the pause asks about the visit in which the
    // button was pressed, even if the stage has another one by then.
    const { visit } = steps.stage;
    setLoading('btn-install-plugin-setup', true);
    try {
      await persistPluginBootstrapKey(this.hub.apiKey);
      const result = await installPluginWithHelperFallback((path) => steps.postHelperSetup(path));
      // A failed outcome is thrown so that it shares the error line and the button's reset with
      // real exceptions.
      if (!result.success) throw new Error(result.error);
    } catch (error) {
      writeLine('plugin-setup-subtitle', `Failed: ${errorMessageOr(error, 'Unknown error')}`, 'error');
      // Leaves before pass runs, so a failed install is not stored as seen and the user can try
      // again.
      return setLoading('btn-install-plugin-setup', false);
    }
    await this.pass('installed');
    showInstalled();
    await delay(NEXT_STEP_PAUSE_MS);
    if (!visit.aborted) steps.showStudioRestartSetup();
  }

  /**
   * Nothing is installed or checked on disk here: the user's word is taken, and only the input
   * setting is tried before the restart step.
   */
  async confirmPluginAlreadyInstalled(): Promise<void> {
    const { visit } = this.steps.stage;
    const link = byId('btn-plugin-already-installed', HTMLButtonElement);
    link.disabled = true;
    link.textContent = 'Checking setup...';
    await this.pass('already_installed');
    if (!visit.aborted) this.steps.showStudioRestartSetup();
  }

  /** The setting never holds the step up: the step for advanced input tries again. */
  private async pass(how: keyof typeof OUTCOMES): Promise<void> {
    // Waits for the answer before storing the choice, but stores it whatever the answer is, so a
    // setting that fails doesn't undo the plugin step.
    const input = await enableStudioMCPServerFromSetup(this.steps);
    set(KEYS.pluginSetupSeen, how);
    if (input.success) {
      recordAdvancedInput('auto_enabled');
      return writeLine('plugin-setup-subtitle', OUTCOMES[how].withInput, 'ok');
    }
    // An error comes first, then the status text, then the fixed words. With neither of the first
    // two, an install reads "Plugin installed. Advanced input setup still needs attention: not
    // enabled yet."
    const reason = input.error ?? (readText(input.status) || 'not enabled yet');
    const text = `${OUTCOMES[how].alone} Advanced input setup still needs attention: ${reason}.`;
    writeLine('plugin-setup-subtitle', text, 'warning');
  }
}

/**
 * The loading state ends first, so that the disabled flag, the icon and the label set after it are
 * what the button keeps.
 */
function showInstalled(): void {
  setLoading('btn-install-plugin-setup', false);
  const button = byId('btn-install-plugin-setup', HTMLButtonElement);
  button.disabled = true;
  button.classList.add('is-success');
  button.replaceChildren(icon('check'), 'Installed');
  byId('btn-plugin-already-installed').textContent = 'Next';
}
