/*
 * Builds the page's single application object, which holds the shared state and the managers that
 * work on it. The constructor seeds the state from local storage and the secrets, creates the
 * managers in a fixed order, each with the app itself as its argument, and then starts `init`.
 * `init` asks the host for addresses, binds events, waits for the stored projects and only then
 * connects. `meetSite` runs beside it and replaces the recalled addresses once the site has
 * answered. The app's operations come from separate groups of functions, copied onto the prototype
 * when the module loads.
 */
import { PlanModeManager } from './cards/plan/plan-mode-manager.ts';
import { PlaytestPanel } from './cards/playtest/playtest-panel.ts';
import { ChatSyncService } from './chats/cloud/chat-sync.ts';
import { ChatSyncCommitService } from './chats/cloud/chat-sync-commit.ts';
import { createShellChatSyncFileAdapter } from './chats/cloud/chat-sync-file-adapter.ts';
import { FrontendChatSync } from './chats/cloud/frontend-chat-sync.ts';
import { ChatManager } from './chats/lifecycle/chat-manager.ts';
import { Sidebar } from './chats/navigation/sidebar.ts';
import { SidebarHoverCard } from './chats/navigation/sidebar-hover-card.ts';
import { TitlebarTabs } from './chats/navigation/titlebar-tabs.ts';
import { showWorkingFolder } from './chats/projects/active-project.ts';
import { DragDrop } from './chats/projects/drag-drop.ts';
import { ProjectManager } from './chats/projects/project-manager.ts';
import { ComposerFooter } from './composer/composer-footer.ts';
import { ComposerDropdowns } from './composer/picker/composer-dropdowns.ts';
import * as seed from './composer/selection/seed.ts';
import { selectionOperations } from './composer/selection/selection-operations.ts';
import { SlashCommandManager } from './composer/slash-commands.ts';
import { conversationOperations } from './conversation/conversation-operations.ts';
import { RouteRetryAutopilot } from './conversation/errors/route-retry-autopilot.ts';
import { TaskNotificationManager } from './conversation/notices/task-notification-manager.ts';
import { MessageHandler } from './conversation/receiving/message-handler.ts';
import { RemotePromptRunner } from './conversation/remote/remote-prompt.ts';
import { MessageEditor } from './conversation/rewind/message-editor.ts';
import { PendingMessageUI } from './conversation/sending/message-queue.ts';
import { MessageSender } from './conversation/sending/message-sender.ts';
import { AiProviderAnalytics } from './conversation/telemetry/ai-provider-analytics.ts';
import { TtfwAnalytics } from './conversation/telemetry/ttfw-analytics.ts';
import { accountKeyOfProject } from './core/account-key.ts';
import { accountOnScreen } from './core/accounts.ts';
import { recallConnectionConfig, selectConnectionConfig } from './core/connection-origins.ts';
import type { ChatOperations } from './core/contracts/chats.ts';
import type { SelectionOperations } from './core/contracts/composer.ts';
import type { ConversationOperations } from './core/contracts/conversation.ts';
import type { HubForwarders } from './core/contracts/forwarders.ts';
import type { SecretsApi } from './core/contracts/link.ts';
import type { HubOperations } from './core/contracts/state.ts';
import type { Hub, HubManagers } from './core/hub.ts';
import { shellBridge } from './core/platform.ts';
import { ACCOUNT_KEY, projectKeyName } from './core/secrets.ts';
import { getBool, getRaw, KEYS, set } from './core/storage.ts';
import { applyBackdropClasses } from './hub/backdrop.ts';
import { chatOperations } from './hub/chat-operations.ts';
import { forwarders } from './hub/forwarders.ts';
import { hubOperations } from './hub/operations.ts';
import { loadRuntimeConfig, recallProxySwitch } from './hub/runtime-config.ts';
import { HubState } from './hub/state.ts';
import { WebSocketManager } from './link/websocket.ts';
import * as catalog from './models/model-catalog.ts';
import { QuorvexHarness } from './quorvex-harness/index.ts';
import { protectStoredServers } from './settings/mcp/server-storage.ts';
import { Settings } from './settings/settings.ts';
import { SettingsNav } from './settings/settings-nav.ts';
import { meetDurablePrompt } from './settings/system-prompt.ts';
import { RojoManager } from './setup/rojo/rojo-manager.ts';
import { SetupFlow } from './setup/setup-flow.ts';
import {
  onValidationChange,
  setEdgeUrl,
  setupApiKeyValidation,
  validateApiKeyAtStartup,
} from './setup/sign-in/api-validation.ts';
import { SkillsManager } from './skills/skills-manager.ts';
import { StatusManager } from './timeline/activity/status-manager.ts';
import { DiffPreview } from './timeline/diffs/diff-preview.ts';
import { MessageRenderer } from './timeline/list/message-renderer.ts';
import { findById } from './ui/dom.ts';
import { ImagePreview } from './ui/image-preview.ts';
import { Modals } from './ui/modals.ts';
import { isShown } from './ui/screens.ts';
import { offerEarlyChat } from './wiring/early-chat.ts';
import { bindAllEvents } from './wiring/index.ts';

/**
 * Merges with the class of the same name, so the type checker knows the methods that
 * `Object.assign` puts on the prototype at the end of the module. The class body doesn't have to
 * declare them.
 */
export interface QuorvexApp
  extends HubOperations,
    HubForwarders,
    SelectionOperations,
    ChatOperations,
    ConversationOperations {}

/** Owns every manager for the life of the page. A reload builds all of them anew. */
export class QuorvexApp extends HubState implements HubManagers {
  /**
   * Has no `HubManagers` type like the fields below, and is built before them, so a manager's
   * constructor can already use it.
   */
  readonly chatSync: Hub['chatSync'];

  /**
   * Managers reach one another through these fields. A field is undefined until its line in the
   * constructor has run, so a manager's own constructor may use only those created before it.
   */
  readonly statusManager: HubManagers['statusManager'];
  readonly sidebar: HubManagers['sidebar'];
  readonly modals: HubManagers['modals'];
  readonly imagePreview: HubManagers['imagePreview'];
  readonly settingsNav: HubManagers['settingsNav'];
  readonly titlebarTabs: HubManagers['titlebarTabs'];
  readonly sidebarHoverCard: HubManagers['sidebarHoverCard'];
  readonly composerDropdowns: HubManagers['composerDropdowns'];
  readonly composerFooter: HubManagers['composerFooter'];
  readonly playtestPanel: HubManagers['playtestPanel'];
  readonly diffPreview: HubManagers['diffPreview'];
  readonly settings: HubManagers['settings'];
  readonly wsManager: HubManagers['wsManager'];
  readonly projectManager: HubManagers['projectManager'];
  readonly skillsManager: HubManagers['skillsManager'];
  readonly chatManager: HubManagers['chatManager'];
  readonly messageRenderer: HubManagers['messageRenderer'];
  readonly routeRetryAutopilot: HubManagers['routeRetryAutopilot'];
  readonly messageEditor: HubManagers['messageEditor'];
  readonly pendingMessageUI: HubManagers['pendingMessageUI'];
  readonly rojoManager: HubManagers['rojoManager'];
  readonly messageHandler: HubManagers['messageHandler'];
  readonly messageSender: HubManagers['messageSender'];
  readonly remotePrompts: HubManagers['remotePrompts'];
  readonly setupFlow: HubManagers['setupFlow'];
  readonly dragDrop: HubManagers['dragDrop'];
  readonly planModeManager: HubManagers['planModeManager'];
  readonly slashCommandManager: HubManagers['slashCommandManager'];
  readonly taskNotificationManager: HubManagers['taskNotificationManager'];
  readonly ttfwAnalytics: HubManagers['ttfwAnalytics'];
  readonly aiProviderAnalytics: HubManagers['aiProviderAnalytics'];
  readonly quorvexHarness: HubManagers['quorvexHarness'];

  /**
   * `secrets` becomes a field only after `super()` has returned, so the constructor of `HubState`
   * can't read it.
   */
  constructor(readonly secrets: SecretsApi) {
    super();
    // Only a missing entry falls back to 'default'; an empty string would be kept as it is.
    this.activeProjectId = getRaw(KEYS.activeProject) ?? 'default';
    this.apiKey = secrets.get(ACCOUNT_KEY);

    // The order matters: the model is seeded for the provider, and the check below needs both the
    // model and the route.
    this.modelProvider = seed.seedProvider();
    this.selectedModel = seed.seedModel(this.modelProvider);
    this.useQuorvexCredits = seed.seedManagedRoute();
    // Only notes the move away from an old default model, together with the reasoning level stored
    // for it. `meetSite` applies it after the site's settings have loaded; until then the old
    // model stays selected.
    if (this.useQuorvexCredits && catalog.QUORVEX_CREDITS_LEGACY_DEFAULT_MODELS.has(this.selectedModel)) {
      const sourceModel = this.selectedModel;
      this.setPendingQuorvexCreditsDefaultMigration({
        sourceModel,
        reasoningLevel: seed.storedManagedLevel(sourceModel),
      });
    }
    this.quorvexCreditsRoutePriority = seed.seedRoutePriority();
    // Must follow the block above, because the levels are seeded with the pending migration in
    // view. They come back as two maps: one for the user's own route, one for the managed route.
    const levels = seed.seedReasoningLevels(this.pendingQuorvexCreditsDefaultMigration);
    this.reasoningLevelsByModel = levels.own;
    this.quorvexCreditsReasoningLevelsByModel = levels.managed;
    this.codexFastMode = getBool(KEYS.codexFastMode);
    this.quorvexCreditsFastMode = getBool(KEYS.quorvexCreditsFastMode);

    // The default depends on the route and the provider, so both must be set by now. `chosen` is
    // kept apart from `enabled` so that a value nobody picked can be told from a preference.
    const autoPlaytest = seed.seedAutoPlaytest(this.useQuorvexCredits, this.modelProvider);
    this.hasAutoPlaytestPreference = autoPlaytest.chosen;
    this.autoPlaytest = autoPlaytest.enabled;
    // The projects, and which of them has a key, are read later.
    this.accounts.restore(secrets.get(projectKeyName(this.activeProjectId)) || this.apiKey);
    // The stored value is normalized and written straight back, so storage and the field agree
    // from here on, even if the entry was missing or outdated.
    this.codexPlaytestSubagentModel = this.normalizeCodexPlaytestSubagentModelPreference(
      getRaw(KEYS.codexPlaytestSubagentModel),
    );
    set(KEYS.codexPlaytestSubagentModel, this.codexPlaytestSubagentModel);
    this.customPrompt = getRaw(KEYS.customPrompt) ?? '';

    // The key and the addresses go in as functions, not as values: `init` and `meetSite` replace
    // `config` and `init` sets `wsUrl` long after this line. A value copied here would stay at its
    // first state.
    this.chatSync = new FrontendChatSync({
      cloudSync: new ChatSyncService(
        () => this.apiKey,
        () => this.config.edgeUrl,
      ),
      commitSync: new ChatSyncCommitService(this, {
        fileAdapter: createShellChatSyncFileAdapter({ getWsUrl: () => this.wsUrl }),
      }),
    });

    // The order counts: it is also the order of the store's subscribers.
    this.statusManager = new StatusManager(this);
    this.sidebar = new Sidebar(this);
    this.modals = new Modals(this);
    this.imagePreview = new ImagePreview(this);
    this.settingsNav = new SettingsNav(this);
    this.settingsNav.bind();
    this.titlebarTabs = new TitlebarTabs(this);
    this.titlebarTabs.bind();
    this.sidebarHoverCard = new SidebarHoverCard(this);
    this.sidebarHoverCard.bind();
    this.composerDropdowns = new ComposerDropdowns(this);
    this.composerFooter = new ComposerFooter(this);
    this.playtestPanel = new PlaytestPanel(this);
    this.diffPreview = new DiffPreview(this);
    this.settings = new Settings(this);
    // Applied here, before `init` waits for anything, with 'studio' when nothing is stored.
    this.settings.applyDiffTheme(getRaw(KEYS.diffTheme) ?? 'studio');
    this.wsManager = new WebSocketManager(this);
    this.projectManager = new ProjectManager(this);
    this.skillsManager = new SkillsManager(this);
    this.chatManager = new ChatManager(this);
    this.messageRenderer = new MessageRenderer(this);
    this.routeRetryAutopilot = new RouteRetryAutopilot(this);
    this.messageEditor = new MessageEditor(this);
    this.pendingMessageUI = new PendingMessageUI(this);
    this.rojoManager = new RojoManager(this);
    this.messageHandler = new MessageHandler(this);
    this.messageSender = new MessageSender(this);
    this.remotePrompts = new RemotePromptRunner(this);
    this.setupFlow = new SetupFlow(this);
    this.dragDrop = new DragDrop(this);
    this.planModeManager = new PlanModeManager(this);
    this.slashCommandManager = new SlashCommandManager(this);
    this.taskNotificationManager = new TaskNotificationManager(this);
    this.ttfwAnalytics = new TtfwAnalytics(this);
    this.aiProviderAnalytics = new AiProviderAnalytics(this);
    this.quorvexHarness = new QuorvexHarness(this);

    // A step that fails ends start-up there; the error reporter logs the rejection.
    void this.init();
  }

  /** Waits for the host and the disk only: whatever else is slow or down, the chats are there and take a prompt. */
  private async init(): Promise<void> {
    // Up to its first `await` this method still runs inside the constructor, so it may be called
    // only after the last manager has been created.
    this.initModelSelectionPersistence();
    protectStoredServers(this.secrets);
    const createEarlyChat = offerEarlyChat(this);
    // The load starts here but is awaited further down, so the host can answer meanwhile.
    // `meetSite` waits for the same promise; the projects are not loaded twice.
    const storedTree = this.projectManager.loadWithSync();
    const bridge = shellBridge();
    if (!bridge) throw new Error('The page runs without its desktop host');
    // A host without `getConfig` leaves `config` as `HubState` set it up. The switch recalled from
    // this page comes last in the spread, so it wins over a value of the same name from the host.
    if (bridge.getConfig) {
      const config = { ...(await bridge.getConfig()), claudeApiProxyEnabled: recallProxySwitch() };
      this.config = recallConnectionConfig(config);
      // The key validation is told the address separately, so this call has to follow each
      // assignment of `config`.
      setEdgeUrl(this.config.edgeUrl);
    }
    const platform = bridge.getPlatform();
    document.body.classList.add(`platform-${platform}`);
    if (platform === 'win32') await applyBackdropClasses(bridge);

    this.wsUrl = await bridge.getWsUrl();
    // From here on the user can make a project and a chat, which must show and keep its draft beside the stored ones.
    this.subscribeToStore();
    // An early read, so that drafts are at hand while the projects still load. It is repeated
    // below once they are there.
    this.loadPromptStash();
    this.bindEvents();
    this.sidebar.bindSidebarAutoCollapse();
    this.taskNotificationManager.bindWindowState();
    this.sidebar.setupChatFloatingComposerClearanceSync();
    setupApiKeyValidation();
    // Registered before the start-up validation further down, whose result would otherwise pass
    // the chat sync by.
    onValidationChange((valid) => this.chatSync.handleApiKeyChange({ isAcceptedAgain: valid }));
    void this.setupFlow.checkClaudeInstallation();
    // Not awaited: a slow or failing site holds up nothing below. It gets the promise of the
    // stored projects because its later half needs them too.
    void this.meetSite(storedTree);

    // If the load rejects, nothing below runs: no early chat is created, no connection opened and
    // no polling started.
    await storedTree;
    void meetDurablePrompt(this);
    const activeProject = this._projects.find(({ id }) => id === this.activeProjectId);
    // Settles what the constructor could only guess from the project's id. If the stored id
    // matches no project, the general key stands in for the project's own.
    this.accounts.giveToOwner(activeProject ? accountKeyOfProject(this, activeProject) : this.apiKey);
    // The subscribers are already registered, so a change that this makes to the projects in the
    // store also redraws the list.
    this.projectManager.syncManager.seedStore();
    // Before, nobody could tell whose account is on screen.
    void validateApiKeyAtStartup(accountOnScreen(this).key);
    // Now that the chats are there, the drafts of those that are gone go too.
    if (this.promptStashDirtyFlag) this.savePromptStash();
    // The save before this line must stay before it, so that what was typed since the first read
    // is in storage when it is read again.
    this.loadPromptStash();
    // Made from what `offerEarlyChat` returned at the start, and called only now that the stored
    // projects and chats are in place.
    createEarlyChat();
    this.scheduleActiveChatRestore();
    this.remotePrompts.takeOver();
    this.skillsManager.start();
    this.wsManager.connect();

    showWorkingFolder(this);
    void this.rojoManager.checkStatus();
    const keyField = findById('input-api-key');
    // The settings may be open by now, with another key half typed.
    if (keyField instanceof HTMLInputElement && !isShown('settings-modal')) keyField.value = this.apiKey;
    void this.refreshModelOptions();
    this.refreshReasoningOptions();
    this.renderComposerContextUsage();
    this.sidebar.applySidebarState();
    this.schedulePendingSyncReplay();
    this.projectManager.startPolling();
  }

  /** Until the site answers, its last known addresses and switches hold. */
  private async meetSite(storedTree: Promise<void>): Promise<void> {
    // Starts from the recalled config. If this rejects, `config` and the validation's address stay
    // as `init` left them.
    this.config = await selectConnectionConfig(this.config);
    setEdgeUrl(this.config.edgeUrl);
    void loadRuntimeConfig(this.config);
    // The addresses are already in use by now; only the account's settings have to wait for the
    // stored projects.
    await storedTree;
    await this.settings.loadFromEdge();
    // Comes after the settings from the site, so the migration sees what they changed. If loading
    // them rejects, this line isn't reached and the old model stays selected.
    this.applyPendingQuorvexCreditsDefaultMigration();
  }

  private bindEvents(): void {
    bindAllEvents(this);
  }

  private subscribeToStore(): void {
    // An empty id is not written, so storage keeps the last real project for the constructor to
    // read at the next start.
    this.store.subscribe('activeProjectId', (id) => {
      if (id) set(KEYS.activeProject, id);
    });
    this.store.subscribe('projects', () => this.projectManager.renderList());
    this.store.subscribe('activeChatId', (id) => this.showActiveChat(id));
    // Both the send button and the project list show whether a chat is at work, so both are
    // redrawn.
    this.store.subscribe('processingChatIds', () => {
      this.messageSender.updateButton();
      this.projectManager.renderList();
    });
  }

  /**
   * Without an active chat the context usage is drawn for null, and no session is warmed up.
   */
  private showActiveChat(chatId: string | null): void {
    showWorkingFolder(this);
    this.messageSender.updateButton();
    this.renderComposerContextUsage(chatId ? this.store.getChatById(chatId) : null);
    if (chatId) this.maybePrewarmActiveCodexSession();
  }
}

/**
 * The annotation makes the type check fail when a group lacks a promised method. Where two groups
 * share a name, the later one wins. A getter in a group would be read once, here, and lose its
 * link to the app.
 */
const operations: HubOperations &
  HubForwarders &
  SelectionOperations &
  ChatOperations &
  ConversationOperations = {
  ...hubOperations,
  ...forwarders,
  ...selectionOperations,
  ...chatOperations,
  ...conversationOperations,
};
// Runs at module load, before an app can be constructed, so even the constructor can call these
// methods, with the app as `this`. A method in the class body with the same name would be
// overwritten.
Object.assign(QuorvexApp.prototype, operations);
