/** The composer's controls and the choice of provider, model, effort and route. */
import type {
  Chat,
  ContextWindowUsage,
  Credits,
  ImageAttachment,
  ModelSelection,
  ProviderId,
  ReasoningLevel,
  RoutePriority,
  TurnCostMeta,
} from '../records.ts';

export interface ModelCatalogEntry {
  /** Wire value; also stored on chats. */
  value: string;
  label: string;
  provider: ProviderId;
  supportsFastMode: boolean;
}

interface ModelBadge {
  kind: 'recommended' | 'low-quality';
  label: string;
}

export interface RouteOption {
  /** Which route's rules count; without it those of the composer's route. */
  useQuorvexCredits?: boolean;
}

export interface ComposerDropdownsApi {
  initComposerDropdowns(): void;
  syncComposerDropdowns(): void;
  syncComposerDropdown(controlId: string): void;
  openComposerDropdown(controlId: string): void;
  /** Moves the focus into an open dropdown, which then takes the keys. */
  focusComposerDropdownItem(controlId: string): void;
  closeComposerDropdowns(exceptControlId?: string | null): void;
  setUseQuorvexCredits(enabled: boolean): void;
  /** False when the user's own choice stays. */
  applyDefaultAutoPlaytestForMode(useQuorvexCredits?: boolean, provider?: string): boolean;
  toggleAutoPlaytest(): void;
}

export interface ModelAuthMap {
  claude: boolean;
  codex: boolean;
}

export interface ComposerFooterApi {
  getModelAuthMap(): Promise<ModelAuthMap>;
  refreshModelOptions(): Promise<void>;
  refreshReasoningOptions(): void;
  syncComposerFooterControls(): void;
  getComposerModelDisplayLabel(model?: string): string;
}

export interface SlashCommandManagerApi {
  /** Whether the menu took the key. */
  handleKeyDown(event: KeyboardEvent): boolean;
  updateForInput(text: string): void;
  hide(): void;
}

export interface CreditsDefaultMigration {
  sourceModel: string;
  reasoningLevel: ReasoningLevel | '';
}

interface ChatModelMigration extends CreditsDefaultMigration {
  model: string;
  provider: ProviderId;
}

/** The composer's choice of provider, model and effort. */
export interface ModelSelectionOperations {
  updateModelSelection(patch: Partial<ModelSelection>): void;
  updateCredits(patch: Partial<Credits>): void;
  initModelSelectionPersistence(): void;
  getChatProvider(chat: Chat | null | undefined, fallback?: string): ProviderId;
  /** The user's choice of a provider: the model follows, and the chat on screen is on it from now on. */
  setModelProvider(provider: string): void;
  /** Makes both the composer's selection as they are; no chat is changed. */
  selectModel(provider: ProviderId, model: string): void;
  /** The same by the user: the open chat keeps this choice until they pick anew. */
  pickModel(provider: ProviderId, model: string): void;
  coerceModelForProvider(provider: string, model: string): string;
  getSupportedReasoningLevelsForModel(model?: string, options?: RouteOption): ReasoningLevel[];
  getVisibleReasoningLevelsForModel(model?: string, options?: RouteOption): ReasoningLevel[];
  /** Empty when the model doesn't offer the level. */
  normalizeReasoningLevelForModel(model: string, level: string, options?: RouteOption): ReasoningLevel | '';
  getReasoningLevelForModel(model?: string, options?: RouteOption): ReasoningLevel;
  setReasoningLevelForModel(model: string, level: string, options?: RouteOption): void;
  invalidateCodexThreadForModelChange(chat: Chat, sourceModel: string, targetModel: string): boolean;
  normalizeCodexPlaytestSubagentModelPreference(value: unknown): string;
  getCodexPlaytestSubagentModelOptions(): { value: string; label: string }[];
  getEffectiveCodexPlaytestSubagentModelPreference(options?: RouteOption): string;
  setCodexPlaytestSubagentModelPreference(value: string): void;
}

/** What the managed route offers, and how selections and chats come onto it. */
export interface ManagedRouteOperations {
  coerceQuorvexCreditsModel(model: string): string;
  getQuorvexCreditsModels(): ModelCatalogEntry[];
  /** Brings the selection onto the managed route; gives the model that is selected then. */
  applyQuorvexCreditsDefaultModel(options?: {
    /** The selection's former model and level; without them, what is selected counts. */
    migrationSourceModel?: string;
    migrationReasoningLevel?: ReasoningLevel | '';
    updateActiveChat?: boolean;
  }): string;
  setPendingQuorvexCreditsDefaultMigration(migration?: CreditsDefaultMigration | null): void;
  applyPendingQuorvexCreditsDefaultMigration(): boolean;
  migrateLegacyQuorvexCreditsChat(chat: Chat): ChatModelMigration | null;
  setQuorvexCreditsRoutePriority(value: RoutePriority | string): void;
  /** Always null on the own subscription. */
  getQuorvexCreditsModelBadgeMeta(model: string): ModelBadge | null;
  /** The cost record of a new turn on the route in force; what a chat's own turn stored is `getStoredTurnActionCostMeta`. */
  getTurnActionCostMeta(): TurnCostMeta;
  /** Of the account on screen; null while unknown. */
  getManagedCreditsRemaining(): number | null;
}

export interface ContextUsageOperations {
  renderComposerContextUsage(chat?: Chat | null): void;
  updateChatContextUsage(chat: Chat, reading: unknown): ContextWindowUsage | null;
  clearChatContextUsage(chat: Chat | null, options?: { rerender?: boolean }): boolean;
}

export interface ComposerImageOperations {
  renderComposerImagePreview(): void;
  addComposerImageFiles(files: Iterable<File>): Promise<void>;
  handleComposerPaste(event: ClipboardEvent): void;
  handleComposerFileSelection(event: Event): Promise<void>;
}

export interface PromptDraftOperations {
  loadPromptStash(): void;
  stashPromptDraft(chatId: string | null | undefined, text: string): void;
  savePromptStash(): void;
  markPromptStashDirty(): void;
  getRestorablePromptDraft(chatId: string): string;
  /**
   * The text is being sent. It stays stored under the id that comes back, which its item gets, until `forgetOnceSaved`:
   * call that once the prompt stands in its chat's timeline or queue.
   */
  keepPrompt(chatId: string, text: string): string;
  forgetOnceSaved(chatId: string, promptIds: readonly string[]): Promise<void>;
  /** For a chat whose file has just been read: what had not been sent when the application ended goes to its composer. */
  takeBackPrompts(chat: Chat): void;
}

export interface AnnouncementOperations {
  /** True when it showed. */
  maybeShowAstraAnnouncement(): Promise<boolean>;
  maybeShowFable51Announcement(): Promise<boolean>;
  closeAstraAnnouncement(): void;
  closeFable51Announcement(): void;
  selectAstraAndCloseAnnouncement(): void;
  selectFable51AndCloseAnnouncement(): void;
}

/** Operations of the hub that belong to composer and model selection. */
export interface SelectionOperations
  extends ModelSelectionOperations,
    ManagedRouteOperations,
    ContextUsageOperations,
    ComposerImageOperations,
    PromptDraftOperations,
    AnnouncementOperations {}

export type ComposerImageStash = Map<string, ImageAttachment[]>;
