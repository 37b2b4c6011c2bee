/** What the hub itself keeps and answers: shared state, per-chat maps, small questions about selection and account. */
import type { InboundFrame } from '../../protocol/frames.ts';
import type { KnownAccounts } from '../accounts.ts';
import type { HostConfig } from '../bridge.ts';
import type {
  Chat,
  ImageAttachment,
  Project,
  PromptText,
  ProviderId,
  ReasoningLevel,
  RoutePriority,
} from '../records.ts';
import type {
  ComposerImageStash,
  CreditsDefaultMigration,
  ModelCatalogEntry,
  RouteOption,
} from './composer.ts';
import type { QueuedPrompt } from './conversation.ts';
import type { AccountBalance } from './settings.ts';

export interface PageConfig extends HostConfig {
  claudeApiProxyEnabled: boolean;
}

/** Backed by the store: reading gives its value, writing changes it and tells its subscribers before returning. */
export interface StoreBackedState {
  get activeChat(): Chat | null;
  set activeChat(chat: Chat | null);
  activeProjectId: string | null;
  projects: Project[];
  modelProvider: ProviderId | null;
  selectedModel: string | null;
  useQuorvexCredits: boolean;
  codexFastMode: boolean;
  quorvexCreditsFastMode: boolean;
  /** Writers hand over a new map: one changed in place reaches nobody. */
  reasoningLevelsByModel: Readonly<Record<string, ReasoningLevel>>;
  quorvexCreditsReasoningLevelsByModel: Readonly<Record<string, ReasoningLevel>>;
  actionsRemaining: number | null;
  actionsLimit: number | null;
  /** Whether the active chat's turn runs. */
  readonly isProcessing: boolean;
}

export interface HubFields {
  readonly accounts: KnownAccounts;
  wsUrl: string | null;
  /** The loaded tree on its way into the store. */
  _projects: Project[];
  projectDir: string | null;
  /** The general account key; written through to protected storage with `setAccountKey`. */
  apiKey: string;
  config: PageConfig;
  codexAccountPlanRaw: string;
  customPrompt: string;

  pendingQuorvexCreditsDefaultMigration: CreditsDefaultMigration | null;
  quorvexCreditsRoutePriority: RoutePriority;
  hasAutoPlaytestPreference: boolean;
  autoPlaytest: boolean;
  codexPlaytestSubagentModel: string;
  accountCreditsBalance: AccountBalance | null;
  latestAccountBalancePayload: unknown;

  pendingSyncReplayScheduled: boolean;
  promptStash: Map<string, string>;
  /** What becomes of these prompts, by the chat's id, is yet to be saved with the chat. */
  unsavedPrompts: Map<string, readonly PromptText[]>;
  promptStashDirtyFlag: boolean;
  promptStashSaveTimer: number | null;
  composerImageStash: ComposerImageStash;

  editingProjectId: string | null;
  editingChatId: string | null;
  sidebarCollapsed: boolean;

  messageQueues: Map<string, QueuedPrompt[]>;
  processingStartedAt: Map<string, number>;
  /** Chats prewarmed on this connection. */
  prewarmedChatIds: Set<string>;
  /** What the last presence frame said; cleared by each new connection. */
  _lastDiscordPresenceKey: string;
}

export interface HubOperations {
  /** The single entry of every frame from the helper. Catches nothing. */
  handleMessage(frame: InboundFrame): void;
  setAccountKey(key: string): void;

  isChatProcessing(chatId: string): boolean;
  startProcessingChat(chatId: string): void;
  stopProcessingChat(chatId: string): void;
  isPlaytestActive(): boolean;
  setPlaytestState(active: boolean, panelId?: string | null, chatId?: string | null): void;
  clearPlaytestState(reason?: string): void;
  getComposerImages(chatId?: string): ImageAttachment[];
  clearComposerImages(chatId?: string): void;
  openComposerFilePicker(): void;

  isUseQuorvexCreditsEnabled(): boolean;
  normalizeSelectedModel(model: unknown): string;
  normalizeModelProvider(provider: unknown): ProviderId;
  normalizeReasoningLevel(level: unknown): ReasoningLevel | '';
  getModelConfig(model: unknown): ModelCatalogEntry | null;
  /** Null for a model that isn't in the catalog. */
  getProviderForModel(model: unknown): ProviderId | null;
  getDefaultModelForProvider(provider: unknown): string;
  getModelsForProvider(provider: unknown): ModelCatalogEntry[];
  getDefaultQuorvexCreditsModel(): string;
  getDefaultReasoningLevelForModel(model?: string, options?: RouteOption): ReasoningLevel;
  supportsFastModeForModel(model?: string): boolean;
  shouldUseFastModeForModel(model?: string): boolean;
  setCodexFastMode(enabled: boolean): void;
  supportsQuorvexCreditsFastModeForModel(model?: string): boolean;
  shouldUseQuorvexCreditsFastModeForModel(model?: string): boolean;
  getQuorvexCreditsFastModeCostMultiplier(): number;
  setQuorvexCreditsFastMode(enabled: boolean): void;
  getQuorvexCreditsRoutePriority(): RoutePriority;
  isLowQualityQuorvexCreditsModel(modelValue: string): boolean;
  isRecommendedQuorvexCreditsModel(modelValue: string): boolean;
  hasExplicitAutoPlaytestPreference(): boolean;
  getDefaultAutoPlaytestForMode(useQuorvexCredits?: boolean, provider?: string): boolean;
  isCodexFreeAccount(): boolean;
  updateCodexAccountPlanFromStatus(status: unknown): boolean;
  clearCodexAccountPlan(): void;
  isClaudeAPIProxyEnabled(): boolean;

  isDiscordRpcEnabled(): boolean;
  setDiscordRpcEnabled(enabled: boolean): void;
  maybeSendDiscordPresence(): void;
  isAddQuorvexMCPServerEnabled(): boolean;
  setAddQuorvexMCPServerEnabled(enabled: boolean): void;
  sendAddQuorvexMCPServerPreference(): void;
  sendRenderStylePreference(): void;
  canPrewarmCodexSession(chat: Chat | null | undefined): boolean;
  maybePrewarmActiveCodexSession(): boolean;

  retryQuorvexCreditsRouteFailure(): boolean;
  retryDegenerationRecovery(): boolean;
  switchToQuorvexCreditsAndRetry(): boolean;
  /** Keeps a chat that has changed, and the time of the change: the lists show the newest first. */
  saveChat(chat: Chat): void;
  /** The helper's bare HTTP origin; empty when its address is unknown. */
  getLocalServerBaseUrl(): string;
  beginTurnActionCost(chatId: string, useQuorvexCredits: boolean): void;
  ensureManagedTurnActionCostMeta(chatId: string): void;
}
