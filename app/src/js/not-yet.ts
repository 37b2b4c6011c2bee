/**
 * All that is still to come, each with the least that the rest of the page relies on: managers, bindings of elements
 * that the markup lacks, frames without a handler, items without a card.
 *
 * A feature that is built empties its group, the group's own imports included, and the compiler shows who used it.
 * The heading stays, so that changes to neighbouring groups merge.
 */
import type { ElementId } from './core/element-ids.ts';
import type { Hub } from './core/hub.ts';
import { findById } from './ui/dom.ts';

/** The one way past the check of ids: no element has this one yet. */
const awaited = (id: string) => id as ElementId;

function onAwaitedClicks(handlers: Readonly<Record<string, () => unknown>>): void {
  for (const [id, handler] of Object.entries(handlers))
    findById(awaited(id))?.addEventListener('click', handler);
}

// ---- cloud copies of chats

// ---- retries

// ---- remote prompts

export const remotePrompts = {};

export const REMOTE_FRAMES = { remote_prompt: null };

// ---- telemetry

export const ttfwAnalytics = {};

export const TELEMETRY_FRAMES = { dead_air: null };

// ---- task notifications

import type { TaskNotificationManagerApi } from './core/contracts/conversation.ts';

export class TaskNotificationManager implements TaskNotificationManagerApi {
  readonly enabled = true;
  readonly soundEnabled = true;
  setEnabled(): void {}
  setSoundEnabled(): void {}
  bindWindowState(): void {}
}

// ---- rewind

import type { MessageEditorApi } from './core/contracts/conversation.ts';

export class MessageEditor implements MessageEditorApi {
  cancel(): void {}
  closeConfirmModal(): void {}
  async confirmRewind(): Promise<void> {}
}

export const EDIT_CONFIRM_MODAL = awaited('edit-confirm-modal');

export function wireRewind(hub: Hub): void {
  onAwaitedClicks({
    'btn-close-edit-modal': () => hub.closeEditConfirmModal(),
    'btn-cancel-edit': () => hub.closeEditConfirmModal(),
    'btn-rewind-only': () => hub.confirmRewind(false),
    'btn-rewind-and-revert': () => hub.confirmRewind(true),
  });
}

// ---- setup

import type { SetupFlowApi, SetupRequestOptions, SetupResult } from './core/contracts/setup.ts';
import { shellBridge } from './core/platform.ts';
import type { ProviderId } from './core/records.ts';
import { installCodexCli } from './setup/cli/codex-install.ts';
import { CodexUpdater, type UpdateOptions } from './setup/cli/codex-update.ts';
import { getHelperSetup, postHelperSetup } from './setup/helper-setup.ts';
import { byId } from './ui/dom.ts';
import { showWelcomeScreen } from './ui/screens.ts';

/** No first-run screens yet: the main view's welcome shows at once. */
export class SetupFlow implements SetupFlowApi {
  private readonly codexUpdater = new CodexUpdater((...request) => this.postHelperSetup(...request));

  constructor(private readonly hub: Hub) {}

  async checkClaudeInstallation(): Promise<void> {
    this.showWelcome();
  }
  showWelcome(): void {
    const isChatOpen = !byId('chat-view').classList.contains('hidden');
    if (!isChatOpen) showWelcomeScreen();
  }
  async getProviderStatus(provider: ProviderId) {
    const bridge = shellBridge();
    if (provider === 'codex') return (await bridge?.getCodexCliStatus?.()) ?? null;
    return (await bridge?.getClaudeCliStatus?.()) ?? null;
  }
  getHelperSetup(path: string): Promise<SetupResult> {
    return getHelperSetup(this.hub.wsUrl, path);
  }
  postHelperSetup(path: string, body?: object, options?: SetupRequestOptions): Promise<SetupResult> {
    return postHelperSetup(this.hub.wsUrl, path, body, options);
  }
  updateCodexCliViaHelperOrShell(options: UpdateOptions): Promise<SetupResult> {
    return this.codexUpdater.update(options);
  }
  installCodexCliViaShellOrHelper(): Promise<SetupResult> {
    return installCodexCli(
      (...request) => this.postHelperSetup(...request),
      (progress) => this.hub.messageSender.handleManagedRuntimeInstallProgress(progress),
    );
  }
  getCodexCliBackgroundInstallPromise(): null {
    return null;
  }
  setSelectedProvider(provider: string): ProviderId {
    return this.hub.normalizeModelProvider(provider);
  }
  async reinstallClaudeCliViaHelper(): Promise<SetupResult> {
    return this.postHelperSetup('/setup/reinstall-claude');
  }
  formatClaudeReinstallProgress(): string {
    return '';
  }
  getCodexBrowserLoginStatus(): Promise<SetupResult | null> {
    return this.getHelperSetup('/setup/codex-login/status').catch(() => null);
  }
  async showAdvancedInputSetup(): Promise<void> {}
  isAdvancedInputCompleted(): boolean {
    return true;
  }
  async getAdvancedInputConnectionStatus(): Promise<boolean> {
    return true;
  }
  showInstallScreen(): void {}
  showAuthOptions(): void {}
  async openProviderLogin(): Promise<void> {}
  async installProviderCli(): Promise<void> {}
  handleAuthAction(): void {}
  async reinstallClaudeCliFromAuthScreen(): Promise<void> {}
  saveSetupApiKey(): void {}
  async installPlugin(): Promise<void> {}
  async confirmPluginAlreadyInstalled(): Promise<void> {}
  async completeAdvancedInputSetup(): Promise<void> {}
  skipAdvancedInputSetup(): void {}
}

export function showAdvancedInputSetup(): void {}

// `SETUP_SCREENS` in ui/screens.ts waits for setup-splash-screen, setup-install-screen, setup-auth-screen,
// apikey-setup-screen, advanced-input-setup-screen and plugin-setup-screen.
export const SETUP_INSTALL_SCREEN = awaited('setup-install-screen');
export const AUTH_RECHECK_STATUS = awaited('auth-recheck-status');

export function wireSetupScreens(hub: Hub): void {
  const { setupFlow } = hub;
  onAwaitedClicks({
    'btn-install-plugin-setup': () => setupFlow.installPlugin(),
    'btn-plugin-already-installed': () => setupFlow.confirmPluginAlreadyInstalled(),
    'btn-save-setup-api-key': () => setupFlow.saveSetupApiKey(),
    'btn-complete-advanced-input-setup': () => setupFlow.completeAdvancedInputSetup(),
    'btn-skip-advanced-input-setup': () => setupFlow.skipAdvancedInputSetup(),
    'btn-install-claude': () => setupFlow.installProviderCli(),
    'btn-recheck-auth': () => setupFlow.handleAuthAction(),
    'btn-back-to-install-from-auth': () => setupFlow.showInstallScreen(),
    'btn-reinstall-claude': () => setupFlow.reinstallClaudeCliFromAuthScreen(),
    'btn-open-advanced-input-setup': () => hub.settings.openAdvancedInputSetup(),
    'btn-return-login-screen': () => hub.returnToLoginScreen(),
  });
}

// ---- rojo

import type { RojoManagerApi } from './core/contracts/setup.ts';

export class RojoManager implements RojoManagerApi {
  readonly running = false;
  updateButton(): void {}
  async checkStatus(): Promise<void> {}
  async toggle(): Promise<void> {}
  showContextMenu(): void {}
  hideContextMenu(): void {}
  showLogsModal(): void {}
  closeLogsModal(): void {}
  clearLogs(): void {}
  addLog(): void {}
  showError(): void {}
  closeErrorModal(): void {}
  closeSetupModal(): void {}
}

export function wireRojoButton({ rojoManager }: Hub): void {
  onAwaitedClicks({
    'btn-rojo': () => rojoManager.toggle(),
    'rojo-menu-logs': () => {
      rojoManager.hideContextMenu();
      rojoManager.showLogsModal();
    },
  });
  findById(awaited('btn-rojo'))?.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    rojoManager.showContextMenu(event.clientX, event.clientY);
  });
}

export function wireRojoDialogs(hub: Hub): void {
  const { rojoManager } = hub;
  onAwaitedClicks({
    'btn-close-rojo-setup': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-later': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-create': () => {
      rojoManager.closeSetupModal();
      hub.showNewProjectModal();
    },
    'btn-close-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-ok-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-close-rojo-logs': () => rojoManager.closeLogsModal(),
    'btn-clear-rojo-logs': () => rojoManager.clearLogs(),
  });
}

// ---- picker

// ---- slash commands

import type { SlashCommandManagerApi } from './core/contracts/composer.ts';

/** The "+" only shows and hides its panel, which has no keys yet. */
export function wireExtrasPanel(): void {
  findById('composer-extras-trigger')?.addEventListener('click', () => {
    findById('composer-extras-panel')?.toggleAttribute('hidden');
  });
}

export class SlashCommandManager implements SlashCommandManagerApi {
  handleKeyDown(): boolean {
    return false;
  }
  updateForInput(): void {}
  hide(): void {}
}

// ---- announcements

import type { AnnouncementOperations } from './core/contracts/composer.ts';

/** No model is announced yet, so there is nothing to close. */
export const announcements: AnnouncementOperations = {
  closeAstraAnnouncement() {},
  closeFable51Announcement() {},
  selectAstraAndCloseAnnouncement() {},
  selectFable51AndCloseAnnouncement() {},
};

export function announcementClosers(hub: Hub): [ElementId, () => void][] {
  return [
    [awaited('astra-announcement-modal'), () => hub.closeAstraAnnouncement()],
    [awaited('fable51-announcement-modal'), () => hub.closeFable51Announcement()],
  ];
}

export function wireAnnouncements(hub: Hub): void {
  onAwaitedClicks({
    'btn-astra-try': () => hub.selectAstraAndCloseAnnouncement(),
    'btn-astra-close': () => hub.closeAstraAnnouncement(),
    'btn-fable51-try': () => hub.selectFable51AndCloseAnnouncement(),
    'btn-fable51-close': () => hub.closeFable51Announcement(),
  });
}

// ---- notices of Studio and Blender

export const NOTICE_FRAMES = { studio_restart_needed: null };

// ---- playtest cards

// ---- galleries, effect sheets and 3D previews

// ---- plans

import type { PlanModeManagerApi } from './core/contracts/cards.ts';

export const PLAN_FRAMES = { plan_mode_enter: null, ask_user_question: null, plan_mode_exit: null };

/** Nothing turns plan mode on; old chats may still hold its items. */
export class PlanModeManager implements PlanModeManagerApi {
  handleAssistantOutput(): void {}
  handleSessionFinished(): void {}
  handlePlanModeResponseDesynced(): void {}
  handleWorkingHint(): void {}
  getLatestPendingQuestionId(): null {
    return null;
  }
  renderAskQuestion(): HTMLElement {
    return document.createElement('div');
  }
  renderPlanReview(): HTMLElement {
    return document.createElement('div');
  }
  renderPlanEnter(): HTMLElement {
    return document.createElement('div');
  }
  syncComposerDock(): void {}
}

// ---- skills
