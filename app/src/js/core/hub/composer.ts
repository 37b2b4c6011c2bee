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

export interface RouteOption {
  /** Which route's rules count; without it the route in force. */
  useQuorvexCredits?: boolean;
}

export interface ComposerDropdownsApi {
  initComposerDropdowns(): void;
  syncComposerDropdowns(): void;
  syncComposerDropdown(controlId: string): void;
  closeComposerDropdowns(exceptControlId?: string | null): void;
  setUseQuorvexCredits(enabled: boolean): void;
  /** Whether it changed anything. */
  applyDefaultAutoPlaytestForMode(useQuorvexCredits?: boolean, provider?: string): boolean;
  setAutoPlaytest(value: boolean): void;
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

export interface ChatModelMigration extends CreditsDefaultMigration {
  model: string;
  provider: ProviderId;
}

/** Operations of the hub that belong to composer and model selection. */
export interface SelectionOperations {
  updateModelSelection(patch: Partial<ModelSelection>): void;
  updateCredits(patch: Partial<Credits>): void;
  initModelSelectionPersistence(): void;
  getChatProvider(chat: Chat | null | undefined, fallback?: string): ProviderId;
  setModelProvider(provider: string): void;
  coerceModelForProvider(provider: string, model: string): string;
  coerceQuorvexCreditsModel(model: string): string;
  getQuorvexCreditsModels(): ModelCatalogEntry[];
  getSupportedReasoningLevelsForModel(model?: string, options?: RouteOption): ReasoningLevel[];
  getVisibleReasoningLevelsForModel(model?: string, options?: RouteOption): ReasoningLevel[];
  /** Empty when the model doesn't offer the level. */
  normalizeReasoningLevelForModel(model: string, level: string, options?: RouteOption): ReasoningLevel | '';
  getReasoningLevelForModel(model?: string, options?: RouteOption): ReasoningLevel;
  setReasoningLevelForModel(model: string, level: string, options?: RouteOption): void;
  getReasoningLevelForProvider(provider?: string, options?: RouteOption): ReasoningLevel;
  setReasoningLevelForProvider(provider: string, level: string, options?: RouteOption): void;
  applyCodexFreeAccountDefaults(): boolean;
  invalidateCodexThreadForModelChange(chat: Chat, sourceModel: string, targetModel: string): boolean;
  normalizeCodexPlaytestSubagentModelPreference(value: unknown): string;
  getCodexPlaytestSubagentModelOptions(): { value: string; label: string }[];
  getEffectiveCodexPlaytestSubagentModelPreference(): string;
  setCodexPlaytestSubagentModelPreference(value: string): void;
  toggleCodexFastInfoTip(): void;
  setPendingQuorvexCreditsDefaultMigration(migration?: CreditsDefaultMigration | null): void;
  applyPendingQuorvexCreditsDefaultMigration(): boolean;
  migrateLegacyQuorvexCreditsChat(chat: Chat): ChatModelMigration | null;
  setQuorvexCreditsRoutePriority(value: RoutePriority | string): void;
  /** The cost record of a new turn on the route in force; what a chat's own turn stored is `getStoredTurnActionCostMeta`. */
  getTurnActionCostMeta(): TurnCostMeta;

  renderComposerContextUsage(chat?: Chat | null): void;
  updateChatContextUsage(chat: Chat, reading: unknown): ContextWindowUsage | null;
  clearChatContextUsage(chat: Chat | null, options?: { persist?: boolean; rerender?: boolean }): boolean;

  renderComposerImagePreview(): void;
  addComposerImages(files: Iterable<File>): Promise<void>;
  handleComposerPaste(event: ClipboardEvent): void;
  handleComposerFileSelection(event: Event): void;

  loadPromptStash(): void;
  stashPromptDraft(chatId: string | null | undefined, text: string): void;
  savePromptStash(): void;
  markPromptStashDirty(): void;
  getRestorablePromptDraft(chatId: string): string;

  closeAstraAnnouncement(): void;
  closeFable51Announcement(): void;
  selectAstraAndCloseAnnouncement(): void;
  selectFable51AndCloseAnnouncement(): void;
}

export type ComposerImageStash = Map<string, ImageAttachment[]>;
