import type { Hub } from '../core/hub.ts';
import { onClicks } from './bind.ts';

/** The setup screens' main actions, and the ways into them from the settings. */
export function wireSetup(hub: Hub): void {
  const { setupFlow } = hub;
  onClicks({
    'btn-save-setup-api-key': () => hub.saveSetupApiKey(),
    'btn-install-claude': () => setupFlow.installProviderCli(),
    'btn-recheck-auth': () => setupFlow.handleAuthAction(),
    'btn-back-to-install-from-auth': () => setupFlow.showInstallScreen(),
    'btn-reinstall-claude': () => setupFlow.reinstallClaudeCliFromAuthScreen(),
    'btn-leave-setup': () => setupFlow.showWelcome(),
    'btn-install-plugin-setup': () => hub.installPluginSetup(),
    'btn-plugin-already-installed': () => hub.confirmPluginAlreadyInstalledSetup(),
    'btn-complete-advanced-input-setup': () => setupFlow.completeAdvancedInputSetup(),
    'btn-skip-advanced-input-setup': () => setupFlow.skipAdvancedInputSetup(),
    'btn-open-advanced-input-setup': () => hub.settings.openAdvancedInputSetup(),
    'btn-return-login-screen': () => hub.returnToLoginScreen(),
  });
}
