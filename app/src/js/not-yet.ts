/**
 * Managers whose features are still to come, each with the least that the rest of the page relies on. When a feature
 * is built, its class moves into a module of its own and leaves this file.
 */
import type { PlanModeManagerApi, PlaytestPanelApi } from './core/contracts/cards.ts';
import type { ChatSyncApi } from './core/contracts/chats.ts';
import type { ComposerDropdownsApi, SlashCommandManagerApi } from './core/contracts/composer.ts';
import type { MessageEditorApi, TaskNotificationManagerApi } from './core/contracts/conversation.ts';
import type { SkillsManagerApi } from './core/contracts/settings.ts';
import type {
  RojoManagerApi,
  SetupFlowApi,
  SetupRequestOptions,
  SetupResult,
} from './core/contracts/setup.ts';
import type { Hub } from './core/hub.ts';
import { shellBridge } from './core/platform.ts';
import type { ProviderId } from './core/records.ts';
import { KEYS, set } from './core/storage.ts';
import { installCodexCli } from './setup/cli/codex-install.ts';
import { CodexUpdater, type UpdateOptions } from './setup/cli/codex-update.ts';
import { getHelperSetup, postHelperSetup } from './setup/helper-setup.ts';
import { byId } from './ui/dom.ts';
import { showWelcomeScreen } from './ui/screens.ts';

/** Chat transcripts stay on this machine until there is a commit service. */
export class ChatSync implements ChatSyncApi {
  scheduleChatCommit(): boolean {
    return false;
  }
  handleApiKeyChange(): void {}
  loadPendingState(): void {}
  async flushPendingWork(): Promise<void> {}
}

/** The native selects serve until the composer has its pickers. */
export class ComposerDropdowns implements ComposerDropdownsApi {
  constructor(private readonly hub: Hub) {}

  initComposerDropdowns(): void {}
  syncComposerDropdowns(): void {}
  syncComposerDropdown(): void {}
  closeComposerDropdowns(): void {}

  /** The user's own switch. The account service hears of it last, and until then its older value doesn't count. */
  setUseQuorvexCredits(enabled: boolean): void {
    const { hub } = this;
    const isEntering = enabled && !hub.isUseQuorvexCreditsEnabled();
    hub.useQuorvexCredits = enabled;
    hub.recordAiModeUserChoice(enabled);
    if (isEntering) hub.applyQuorvexCreditsDefaultModel({ updateActiveChat: true });
    this.chooseAutoPlaytest(false);
    hub.setModelProvider(hub.modelProvider ?? 'claude');
    hub.settings.syncUseQuorvexCreditsToEdge(enabled);
  }
  applyDefaultAutoPlaytestForMode(useQuorvexCredits?: boolean, provider?: string): boolean {
    if (this.hub.hasExplicitAutoPlaytestPreference()) return false;
    const wanted = this.hub.getDefaultAutoPlaytestForMode(useQuorvexCredits, provider);
    if (wanted === this.hub.autoPlaytest) return false;
    this.hub.autoPlaytest = wanted;
    this.hub.syncComposerFooterControls();
    return true;
  }
  setAutoPlaytest(value: boolean): void {
    this.chooseAutoPlaytest(value);
    this.hub.syncAutoPlaytestToEdge();
  }
  toggleAutoPlaytest(): void {
    this.setAutoPlaytest(!this.hub.autoPlaytest);
  }
  private chooseAutoPlaytest(value: boolean): void {
    this.hub.autoPlaytest = value;
    this.hub.hasAutoPlaytestPreference = true;
    set(KEYS.autoPlaytest, value);
    set(KEYS.autoPlaytestUserSet, true);
    this.hub.syncComposerFooterControls();
  }
}

export class PlaytestPanel implements PlaytestPanelApi {
  show(): void {}
  hide(): void {}
  setResult(): void {}
  updateStatus(): void {}
  addScript(): void {}
  addScriptScreenshots(): void {}
  createElement(): HTMLElement {
    return document.createElement('div');
  }
  resolveResultTarget(chatId: string | null): { panelId: string | null; chatId: string | null } {
    return { panelId: null, chatId };
  }
  getLatestResultMessage(): string {
    return '';
  }
}

export class SkillsManager implements SkillsManagerApi {
  start(): void {}
  async onHelperConnected(): Promise<void> {}
  handleApiKeyChange(): void {}
  forgetProject(): void {}
  helperHasSkills(): boolean {
    return false;
  }
  promptFieldsForProject(): null {
    return null;
  }
  inlinePromptFor(): null {
    return null;
  }
}

export class MessageEditor implements MessageEditorApi {
  cancel(): void {}
  closeConfirmModal(): void {}
  async confirmRewind(): Promise<void> {}
}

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

export class SlashCommandManager implements SlashCommandManagerApi {
  handleKeyDown(): boolean {
    return false;
  }
  updateForInput(): void {}
  hide(): void {}
}

export class TaskNotificationManager implements TaskNotificationManagerApi {
  readonly enabled = true;
  readonly soundEnabled = true;
  setEnabled(): void {}
  setSoundEnabled(): void {}
  bindWindowState(): void {}
}
