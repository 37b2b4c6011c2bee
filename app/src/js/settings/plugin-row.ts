/** The Studio plugin's row: what is installed, and its install. */
import type { PluginStatus } from '../core/bridge.ts';
import { errorMessage } from '../core/errors.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import {
  installPluginWithHelperFallback,
  persistPluginBootstrapKey,
} from '../setup/studio/plugin-install.ts';
import { byId, el, setDisabled } from '../ui/dom.ts';
import { icon } from '../ui/icons.ts';

const HASH_LENGTH = 16;

type PluginLook = '' | 'installed' | 'update-available' | 'not-installed';

interface PluginView {
  look: PluginLook;
  text: string;
  button: string;
}

export function formatPluginLabel(hash: string | null | undefined): string {
  return hash?.slice(0, HASH_LENGTH) || 'unknown';
}

function describePlugin(status: PluginStatus): PluginView {
  if (!status.installed) {
    return { look: 'not-installed', text: 'Not installed', button: 'Install Plugin' };
  }
  const installed = `hash ${formatPluginLabel(status.localHash || status.localVersion)} installed`;
  if (!status.updateAvailable) {
    return { look: 'installed', text: installed, button: 'Reinstall Plugin' };
  }
  const latest = formatPluginLabel(status.latestHash || status.latestVersion);
  return {
    look: 'update-available',
    text: `${installed} (hash ${latest} available)`,
    button: 'Update Plugin',
  };
}

function showStatus(look: PluginLook, text: string): void {
  const line = byId('plugin-status');
  line.className = `status-line ${look}`.trim();
  line.textContent = text;
}

export async function updatePluginStatus(): Promise<void> {
  showStatus('', 'Checking...');
  try {
    const status = await shellBridge()?.getPluginStatus?.();
    // A plugin that can't be read may well be installed.
    if (!status || (!status.installed && status.error))
      throw new Error(status?.error ?? 'The host tells nothing of the plugin');
    const { look, text, button } = describePlugin(status);
    showStatus(look, text);
    byId('btn-install-plugin').replaceChildren(icon('download', { size: 14 }), button);
  } catch (error) {
    console.warn('[plugin] Could not check the plugin:', error);
    showStatus('not-installed', 'Unable to check status');
  }
}

export async function installPlugin(hub: Hub): Promise<void> {
  const button = byId('btn-install-plugin', HTMLButtonElement);
  if (button.disabled) return;
  const contentBefore = [...button.childNodes];
  setDisabled(button, true);
  button.classList.add('loading');
  button.replaceChildren(el('span', { class: 'spin' }), 'Installing...');
  try {
    await persistPluginBootstrapKey(hub.getEffectiveApiKey());
    const result = await installPluginWithHelperFallback((path) => hub.setupFlow.postHelperSetup(path));
    if (!result.success) throw new Error(result.error);
    if (result.installer === 'helper-fallback') {
      showStatus('installed', 'Installed');
      button.replaceChildren(icon('check', { size: 14 }), 'Installed');
    } else {
      await updatePluginStatus();
    }
  } catch (error) {
    button.replaceChildren(...contentBefore);
    // The button works again before the alert, which gives the focus back to it.
    setDisabled(button, false);
    const reason = errorMessage(error);
    hub.showAppAlertModal(
      'Plugin Install Failed',
      `Failed to install plugin: ${reason}`,
      '#btn-install-plugin',
      { isAsked: false },
    );
  } finally {
    setDisabled(button, false);
    button.classList.remove('loading');
  }
}
