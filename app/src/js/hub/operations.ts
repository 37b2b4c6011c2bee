/*
 * Holds the hub's own rules: which model, speed and playtest defaults apply, what a chat's records
 * say, and which preferences the helper is told of. Most answers combine the hub's fields with
 * stored settings and the model catalog, and the credits mode decides many of them. Setters change
 * the state first and then refresh the controls or send a message, because those read the state
 * back. The retry methods look for a chat first and change nothing when there is none.
 */
import { loadRenderStyle, renderStyleMessage } from '../cards/renders/render-style-settings.ts';
import { findChatToRetry } from '../conversation/errors/resend.ts';
import type { HubOperations } from '../core/contracts/state.ts';
import type { Hub } from '../core/hub.ts';
import { asRecord, readTrimmedText } from '../core/outside-values.ts';
import { ACCOUNT_KEY } from '../core/secrets.ts';
import { getBool, getRaw, KEYS, set } from '../core/storage.ts';
import { isUnwritableChat } from '../core/storage-state.ts';
import { wsUrlToHttpOrigin } from '../core/urls.ts';
import * as catalog from '../models/model-catalog.ts';
import { isModelAvailableOnPlatform } from '../models/release-availability.ts';
import { MANAGED_TURN_COST, turnCostOf } from '../models/turn-cost-meta.ts';
import { findById } from '../ui/dom.ts';

/** Toggles that are on until the user turns them off. */
function isOnUnlessTurnedOff(key: string): boolean {
  // A key that was never stored reads as null and counts as on; only after that does the stored
  // value decide.
  return getRaw(key) === null || getBool(key);
}

export const hubOperations: HubOperations & ThisType<Hub> = {
  handleMessage(frame) {
    // The order matters: the first handler that returns something truthy ends the frame's way, and
    // the general message handler sees only what the harness has left.
    if (this.quorvexHarness.handleMessage(frame)) return;
    if (this.quorvexHarness.handleFSResponse(frame)) return;
    this.messageHandler.handle(frame);
  },

  setAccountKey(key) {
    // The field is set first, so the account display below already finds the new key on the hub.
    this.apiKey = key;
    this.secrets.set(ACCOUNT_KEY, key);
    this.settings.showAccount();
  },

  // ---- shared state and per-chat records

  isChatProcessing(chatId) {
    return this.store.isChatProcessing(chatId);
  },
  startProcessingChat(chatId) {
    // The start time is there before the store changes, so whatever reacts to the change can
    // already read it.
    this.processingStartedAt.set(chatId, Date.now());
    this.store.startProcessing(chatId);
  },
  stopProcessingChat(chatId) {
    this.processingStartedAt.delete(chatId);
    this.store.stopProcessing(chatId);
  },
  isPlaytestActive() {
    return this.store.get('playtestActive');
  },
  setPlaytestState(active, panelId = null, chatId = null) {
    this.store.setPlaytestActive(active, panelId, chatId);
  },
  clearPlaytestState(reason = '') {
    // Without a reason the text would end in a space, which is trimmed.
    console.log(`[PLAYTEST] Clearing state: ${reason}`.trimEnd());
    this.setPlaytestState(false);
  },
  // Without an id the active chat is meant. When nothing is stashed, the empty list is a new one,
  // and adding to it stores nothing.
  getComposerImages(chatId) {
    const owner = chatId ?? this.activeChat?.id;
    return (owner && this.composerImageStash.get(owner)) || [];
  },
  clearComposerImages(chatId) {
    const owner = chatId ?? this.activeChat?.id;
    if (!owner) return;
    this.composerImageStash.delete(owner);
    // The preview belongs to the active chat, so clearing another chat's pictures leaves it alone.
    if (owner === this.activeChat?.id) this.renderComposerImagePreview();
  },
  openComposerFilePicker() {
    findById('input-image-file')?.click();
  },

  // ---- model selection

  isUseQuorvexCreditsEnabled() {
    // Until the hub holds a real boolean, the stored setting decides. A false on the hub wins over
    // a stored true.
    const selected: unknown = this.useQuorvexCredits;
    return typeof selected === 'boolean' ? selected : getBool(KEYS.useQuorvexCredits);
  },
  normalizeSelectedModel: catalog.normalizeSelectedModel,
  normalizeModelProvider: catalog.normalizeModelProvider,
  normalizeReasoningLevel: catalog.normalizeReasoningLevel,
  getModelConfig: catalog.getModelConfig,
  getProviderForModel: catalog.getProviderForModel,
  getDefaultModelForProvider(provider) {
    return catalog.getDefaultModelForProvider(provider, this.isCodexFreeAccount());
  },
  getModelsForProvider(provider) {
    return catalog.getModelsForProvider(provider).filter((entry) => isModelAvailableOnPlatform(entry.value));
  },
  // Takes the preferred model if it is offered, else the first on offer, and with an empty list
  // the default for Codex.
  getDefaultQuorvexCreditsModel() {
    const offered = this.getQuorvexCreditsModels();
    const preferred = offered.find((entry) => entry.value === catalog.QUORVEX_CREDITS_DEFAULT_MODEL);
    return (preferred ?? offered[0])?.value ?? catalog.getDefaultModelForProvider('codex');
  },
  getDefaultReasoningLevelForModel(model, options = {}) {
    const managed = options.useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled();
    return catalog.getDefaultReasoningLevelForModel(
      model ?? this.selectedModel,
      managed,
      this.modelProvider ?? '',
    );
  },
  supportsFastModeForModel(model) {
    return catalog.supportsFastModeForModel(model ?? this.selectedModel, this.isUseQuorvexCreditsEnabled());
  },
  // The wish alone isn't enough: the model has to support it too. The flag therefore survives a
  // change to a model without fast mode.
  shouldUseFastModeForModel(model) {
    return this.codexFastMode && this.supportsFastModeForModel(model);
  },
  setCodexFastMode(enabled) {
    // A free account can't turn this on: the flag ends up false whatever was asked for.
    this.codexFastMode = Boolean(enabled) && !this.isCodexFreeAccount();
    this.refreshReasoningOptions();
  },
  supportsQuorvexCreditsFastModeForModel(model) {
    return (
      this.isUseQuorvexCreditsEnabled() &&
      catalog.supportsQuorvexCreditsFastModeForModel(model ?? this.selectedModel)
    );
  },
  shouldUseQuorvexCreditsFastModeForModel(model) {
    return this.quorvexCreditsFastMode && this.supportsQuorvexCreditsFastModeForModel(model);
  },
  getQuorvexCreditsFastModeCostMultiplier() {
    return catalog.QUORVEX_CREDITS_FAST_MODE_COST_MULTIPLIER;
  },
  setQuorvexCreditsFastMode(enabled) {
    this.quorvexCreditsFastMode = enabled;
    this.syncComposerFooterControls();
  },
  getQuorvexCreditsRoutePriority() {
    // The cleaned value is written back, so reading also repairs what the hub holds.
    this.quorvexCreditsRoutePriority = catalog.normalizeQuorvexCreditsRoutePriority(
      this.quorvexCreditsRoutePriority,
    );
    return this.quorvexCreditsRoutePriority;
  },
  isLowQualityQuorvexCreditsModel(modelValue) {
    return (
      this.isUseQuorvexCreditsEnabled() &&
      catalog.LOW_QUALITY_QUORVEX_CREDITS_MODEL_VALUES.has(catalog.normalizeSelectedModel(modelValue))
    );
  },
  isRecommendedQuorvexCreditsModel(modelValue) {
    return (
      this.isUseQuorvexCreditsEnabled() &&
      catalog.RECOMMENDED_QUORVEX_CREDITS_MODEL_VALUES.has(catalog.normalizeSelectedModel(modelValue))
    );
  },
  // A stored "false" counts as the user's choice by itself, a stored "true" does not: that needs
  // the user-set mark or the hub's flag.
  hasExplicitAutoPlaytestPreference() {
    return (
      this.hasAutoPlaytestPreference ||
      getBool(KEYS.autoPlaytestUserSet) ||
      getRaw(KEYS.autoPlaytest) === 'false'
    );
  },
  // On only without credits and for a provider other than Codex: Claude with credits off gives
  // true, Claude with credits on gives false.
  getDefaultAutoPlaytestForMode(useQuorvexCredits, provider) {
    if (useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled()) return false;
    return catalog.normalizeModelProvider(provider ?? this.modelProvider) !== 'codex';
  },

  // ---- the Codex account

  isCodexFreeAccount() {
    // The "go" plan is treated like the free one. The comparison is exact, so the plan has to be
    // normalized before it is stored.
    return this.codexAccountPlanRaw === 'free' || this.codexAccountPlanRaw === 'go';
  },
  updateCodexAccountPlanFromStatus(status) {
    const fields = asRecord(status);
    // Either spelling of the field will do, and the one with underscores wins. Without a usable
    // plan the known one stays, and false is returned.
    const raw = catalog.normalizeCodexAccountPlanRaw(
      readTrimmedText(fields.account_plan_raw) || readTrimmedText(fields.accountPlanRaw),
    );
    if (!raw) return false;
    this.codexAccountPlanRaw = raw;
    return true;
  },
  clearCodexAccountPlan() {
    this.codexAccountPlanRaw = '';
  },
  isClaudeAPIProxyEnabled() {
    // Only an explicit false turns this off; a missing setting counts as on.
    return this.config.claudeApiProxyEnabled !== false;
  },

  // ---- preferences that the helper is told of

  isDiscordRpcEnabled() {
    return isOnUnlessTurnedOff(KEYS.discordRpcEnabled);
  },
  setDiscordRpcEnabled(enabled) {
    set(KEYS.discordRpcEnabled, Boolean(enabled));
    this.sendDiscordPresence();
  },
  maybeSendDiscordPresence() {
    const provider = catalog.normalizeModelProvider(this.modelProvider);
    // Joins all that is compared into one string, such as "true|claude|" and the model, so a
    // change in any part sends the presence again. Nothing is remembered here; the key is only
    // compared.
    const key = `${this.isDiscordRpcEnabled()}|${provider}|${this.selectedModel}`;
    if (key !== this._lastDiscordPresenceKey) this.sendDiscordPresence();
  },
  isAddQuorvexMCPServerEnabled() {
    return isOnUnlessTurnedOff(KEYS.addMcpServer);
  },
  setAddQuorvexMCPServerEnabled(enabled) {
    // Has to be stored before the message goes out, which reads the preference back from storage.
    set(KEYS.addMcpServer, Boolean(enabled));
    this.sendAddQuorvexMCPServerPreference();
  },
  sendAddQuorvexMCPServerPreference() {
    // Without a socket manager the message is dropped, not queued.
    this.wsManager?.send({
      type: 'set_add_quorvex_mcp_server',
      add_quorvex_mcp_server: this.isAddQuorvexMCPServerEnabled(),
      api_key: this.getEffectiveApiKey(),
    });
  },
  sendRenderStylePreference() {
    this.wsManager?.send(renderStyleMessage(loadRenderStyle()));
  },
  canPrewarmCodexSession(chat) {
    // Only an untouched chat qualifies: one with a timeline, a session of either provider or
    // earlier history is refused.
    if (!chat || isUnwritableChat(chat) || chat.timeline?.length) return false;
    return !chat.codexThreadId && !chat.claudeSessionId && !chat.hasHistory;
  },
  maybePrewarmActiveCodexSession() {
    const chat = this.activeChat;
    if (!chat) return false;
    try {
      return this.prewarmCodexSession(chat);
    } catch (error) {
      // A prewarm only saves time: the turn itself starts the session when there is none.
      console.warn('[PREWARM] Deferred prewarm check failed:', error);
      return false;
    }
  },

  // ---- sending a turn again, saving, addresses

  retryQuorvexCreditsRouteFailure() {
    const chat = findChatToRetry(this);
    if (!chat) return false;
    // Must come before the resend, so that the turn goes out with the new priority.
    this.setQuorvexCreditsRoutePriority('economy');
    return this.resendLastUserTurn(chat);
  },
  retryDegenerationRecovery() {
    const chat = findChatToRetry(this);
    if (!chat) return false;
    return this.resendLastUserTurn(chat);
  },
  switchToQuorvexCreditsAndRetry() {
    const chat = findChatToRetry(this);
    if (!chat) return false;
    // The mode is switched only once there is a chat to retry, and not a second time if it is
    // already on.
    if (!this.isUseQuorvexCreditsEnabled()) this.setUseQuorvexCredits(true);
    return this.resendLastUserTurn(chat);
  },
  saveChat(chat) {
    // Stamped before the chat is marked, so that a save set off by the mark takes the new time
    // along.
    chat.updatedAt = Date.now();
    this.projectManager.markChatDirty(chat.id);
  },
  getLocalServerBaseUrl() {
    // Gives an empty string when the socket's address can't be parsed, so callers must check
    // before they build on it.
    return wsUrlToHttpOrigin(this.wsUrl);
  },
  beginTurnActionCost(chatId, useQuorvexCredits) {
    // Passes on the actions that remain at this moment, so it belongs before the turn uses any up.
    this.statusManager.beginTurnActionCost(chatId, this.actionsRemaining, turnCostOf(useQuorvexCredits));
  },
  ensureManagedTurnActionCostMeta(chatId) {
    this.statusManager.ensureTurnActionCostMeta(chatId, MANAGED_TURN_COST);
  },
};
