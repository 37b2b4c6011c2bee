/**
 * The hub that every manager gets as its only argument. Managers reach state and each other through it at the time of
 * a call, never through another manager's class and never while they are constructed.
 */

import type { PlanModeManagerApi, PlaytestPanelApi } from './contracts/cards.ts';
import type {
  ChatManagerApi,
  ChatOperations,
  ChatSyncApi,
  DragDropApi,
  ProjectManagerApi,
  SidebarApi,
  SidebarHoverCardApi,
  TitlebarTabsApi,
} from './contracts/chats.ts';
import type {
  ComposerDropdownsApi,
  ComposerFooterApi,
  SelectionOperations,
  SlashCommandManagerApi,
} from './contracts/composer.ts';
import type {
  AiProviderAnalyticsApi,
  ConversationOperations,
  MessageEditorApi,
  MessageHandlerApi,
  MessageSenderApi,
  PendingMessageUIApi,
  RemotePromptRunnerApi,
  RouteRetryAutopilotApi,
  TaskNotificationManagerApi,
  TtfwAnalyticsApi,
} from './contracts/conversation.ts';
import type { HubForwarders } from './contracts/forwarders.ts';
import type { QuorvexHarnessApi } from './contracts/harness.ts';
import type {
  ComposerHoverPreviewApi,
  ImagePreviewApi,
  ModalsApi,
  SecretsApi,
  WebSocketManagerApi,
} from './contracts/link.ts';
import type { SettingsApi, SettingsNavApi, SkillsManagerApi } from './contracts/settings.ts';
import type { RojoManagerApi, SetupFlowApi } from './contracts/setup.ts';
import type { HubFields, HubOperations, StoreBackedState } from './contracts/state.ts';
import type { DiffPreviewApi, MessageRendererApi, StatusManagerApi } from './contracts/timeline.ts';
import type { StateStore } from './state-store.ts';

/** The managers, in the order in which the hub builds them. */
export interface HubManagers {
  readonly statusManager: StatusManagerApi;
  readonly sidebar: SidebarApi;
  readonly modals: ModalsApi;
  readonly imagePreview: ImagePreviewApi & ComposerHoverPreviewApi;
  readonly settingsNav: SettingsNavApi;
  readonly titlebarTabs: TitlebarTabsApi;
  readonly sidebarHoverCard: SidebarHoverCardApi;
  readonly composerDropdowns: ComposerDropdownsApi;
  readonly composerFooter: ComposerFooterApi;
  readonly playtestPanel: PlaytestPanelApi;
  readonly diffPreview: DiffPreviewApi;
  readonly settings: SettingsApi;
  readonly wsManager: WebSocketManagerApi;
  readonly projectManager: ProjectManagerApi;
  readonly skillsManager: SkillsManagerApi;
  readonly chatManager: ChatManagerApi;
  readonly messageRenderer: MessageRendererApi;
  readonly routeRetryAutopilot: RouteRetryAutopilotApi;
  readonly messageEditor: MessageEditorApi;
  readonly pendingMessageUI: PendingMessageUIApi;
  readonly rojoManager: RojoManagerApi;
  readonly messageHandler: MessageHandlerApi;
  readonly messageSender: MessageSenderApi;
  readonly remotePrompts: RemotePromptRunnerApi;
  readonly setupFlow: SetupFlowApi;
  readonly dragDrop: DragDropApi;
  readonly planModeManager: PlanModeManagerApi;
  readonly slashCommandManager: SlashCommandManagerApi;
  readonly taskNotificationManager: TaskNotificationManagerApi;
  readonly ttfwAnalytics: TtfwAnalyticsApi;
  readonly aiProviderAnalytics: AiProviderAnalyticsApi;
  readonly quorvexHarness: QuorvexHarnessApi;
}

export interface Hub
  extends HubManagers,
    HubFields,
    StoreBackedState,
    HubOperations,
    HubForwarders,
    SelectionOperations,
    ChatOperations,
    ConversationOperations {
  readonly store: StateStore;
  readonly chatSync: ChatSyncApi;
  readonly secrets: SecretsApi;
}
