/** The managed route ("Quorvex Credits"): its models, its priority and the way onto it. */
import type { ManagedRouteOperations } from '../../core/contracts/composer.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, ReasoningLevel } from '../../core/records.ts';
import { getRaw, KEYS, reasoningLevelKey, set } from '../../core/storage.ts';
import * as catalog from '../../models/model-catalog.ts';
import { isModelAvailableOnPlatform } from '../../models/release-availability.ts';
import { MANAGED_TURN_COST, turnCostOf } from '../../models/turn-cost-meta.ts';

/**
 * Names the managed table outright, so a level lands there whatever route is in force at the time
 * of the call.
 */
const MANAGED = { useQuorvexCredits: true };

/** The level that a model was used with so far; empty when nobody chose one. */
function getRawQuorvexCreditsMigrationReasoningLevel(
  hub: Hub,
  model: string,
  chat: Chat | null,
  explicit = '',
): ReasoningLevel | '' {
  // Order is precedence: what the caller passes beats the chat's own level, which beats the one in
  // memory, and local storage comes last.
  const candidates = [
    explicit,
    chat?.reasoningLevel,
    hub.quorvexCreditsReasoningLevelsByModel[model],
    getRaw(reasoningLevelKey(model, { credits: true })),
  ];
  for (const candidate of candidates) {
    // A missing or unknown level normalises to nothing and the next candidate gets its turn, so
    // one bad value doesn't hide a good one further down.
    const level = catalog.normalizeReasoningLevel(candidate);
    if (level) return level;
  }
  return '';
}

/** Puts a chat on the managed default. The caller saves it. */
function moveChatToDefault(hub: Hub, chat: Chat, sourceModel: string, level: ReasoningLevel): void {
  const target = hub.getDefaultQuorvexCreditsModel();
  // The source is passed in because the chat's own model may be unset. When source and target are
  // the same model, the thread and its history flag stay.
  hub.invalidateCodexThreadForModelChange(chat, sourceModel, target);
  chat.provider = catalog.getProviderForModel(target) ?? 'codex';
  chat.model = target;
  chat.reasoningLevel = level;
  chat.fastMode = false;
}

export const managedRoute: ManagedRouteOperations & ThisType<Hub> = {
  getQuorvexCreditsModels() {
    return catalog.MODEL_CATALOG.filter(
      ({ value }) => isModelAvailableOnPlatform(value) && catalog.QUORVEX_CREDITS_MODEL_VALUES.has(value),
    );
  },
  coerceQuorvexCreditsModel(model) {
    // Normalising first lets a former name match the catalog entry. A model that the platform or
    // the managed route doesn't offer becomes the managed default.
    const wanted = catalog.normalizeSelectedModel(model);
    const offered = this.getQuorvexCreditsModels().some(({ value }) => value === wanted);
    return offered ? wanted : this.getDefaultQuorvexCreditsModel();
  },

  // Returns the model that is selected afterwards. An offered model that isn't a legacy default is
  // kept; everything else moves to the managed default with a level to go with it.
  applyQuorvexCreditsDefaultModel({
    migrationSourceModel,
    migrationReasoningLevel,
    updateActiveChat = false,
  } = {}) {
    const previous = catalog.normalizeSelectedModel(migrationSourceModel || this.selectedModel);
    const isLegacy = catalog.QUORVEX_CREDITS_LEGACY_DEFAULT_MODELS.has(previous);
    const activeChat = this.activeChat;

    // A legacy default is moved even if the catalog still offers it, so both conditions are needed
    // to keep the model.
    if (!isLegacy && this.coerceQuorvexCreditsModel(previous) === previous) {
      const midTurn = activeChat !== null && this.isChatProcessing(activeChat.id);
      console.warn(`[CREDITS] Keeping ${previous}${midTurn ? ' (the active chat is mid-turn)' : ''}`);
      this.updateModelSelection({
        provider: catalog.getProviderForModel(previous),
        model: previous,
        // Paid speed is for the user to turn on with its cost in view.
        ...(midTurn ? {} : { codexFastMode: false, quorvexCreditsFastMode: false }),
      });
      return previous;
    }

    // Without updateActiveChat the open chat is left alone, and its level isn't consulted for the
    // migration either.
    const chat = updateActiveChat ? activeChat : null;
    // Only a legacy default hands its level on, through the migration's own mapping. A model that
    // merely isn't offered here starts at low.
    const level = isLegacy
      ? catalog.getMigratedQuorvexCreditsReasoningLevel(
          previous,
          getRawQuorvexCreditsMigrationReasoningLevel(this, previous, chat, migrationReasoningLevel),
        )
      : 'low';
    // Pending sources are stored normalised, so they compare directly with the model left here.
    // Clearing the entry keeps the same move from being made a second time.
    if (this.pendingQuorvexCreditsDefaultMigration?.sourceModel === previous) {
      this.setPendingQuorvexCreditsDefaultMigration(null);
    }
    const target = this.getDefaultQuorvexCreditsModel();
    this.updateModelSelection({
      provider: catalog.getProviderForModel(target),
      model: target,
      codexFastMode: false,
      quorvexCreditsFastMode: false,
    });
    this.setReasoningLevelForModel(target, level, MANAGED);

    if (chat) {
      // Read before the move, which overwrites the chat's model; afterwards source and target
      // would always look equal.
      const source = chat.model ? catalog.normalizeSelectedModel(chat.model) : previous;
      moveChatToDefault(this, chat, source, level);
      // Start-up applies the route again: a chat that was on the default already keeps its reading.
      if (source !== target) this.clearChatContextUsage(chat, { rerender: false });
      chat.updatedAt = Date.now();
      this.saveProjects();
    }
    return target;
  },

  setPendingQuorvexCreditsDefaultMigration(migration) {
    // Both fields are normalised on the way in, because the later checks compare the source with
    // plain equality.
    this.pendingQuorvexCreditsDefaultMigration = migration
      ? {
          sourceModel: catalog.normalizeSelectedModel(migration.sourceModel),
          reasoningLevel: catalog.normalizeReasoningLevel(migration.reasoningLevel),
        }
      : null;
  },
  // True only when a pending migration was applied. One that no longer fits is dropped for good,
  // not kept for another try.
  applyPendingQuorvexCreditsDefaultMigration() {
    const migration = this.pendingQuorvexCreditsDefaultMigration;
    if (!migration) return false;
    const selected = catalog.normalizeSelectedModel(this.selectedModel);
    // The selection may already be the new default while the old level still has to follow. Any
    // other model means the selection has moved on since, and the migration must not override it.
    const stillFits = selected === migration.sourceModel || selected === this.getDefaultQuorvexCreditsModel();
    if (!this.isUseQuorvexCreditsEnabled() || !stillFits) {
      this.setPendingQuorvexCreditsDefaultMigration(null);
      return false;
    }
    this.applyQuorvexCreditsDefaultModel({
      migrationSourceModel: migration.sourceModel,
      migrationReasoningLevel: migration.reasoningLevel,
    });
    return true;
  },
  // Changes the chat in memory and returns what it did, or null when there is nothing to migrate.
  // Saving is left to the caller.
  migrateLegacyQuorvexCreditsChat(chat) {
    if (!chat) return null;
    const sourceModel = catalog.normalizeSelectedModel(chat.model || this.selectedModel);
    if (!catalog.QUORVEX_CREDITS_LEGACY_DEFAULT_MODELS.has(sourceModel)) return null;
    const reasoningLevel = catalog.getMigratedQuorvexCreditsReasoningLevel(
      sourceModel,
      getRawQuorvexCreditsMigrationReasoningLevel(this, sourceModel, chat),
    );
    moveChatToDefault(this, chat, sourceModel, reasoningLevel);
    // By now the chat's model is the target, so the level is filed under the new default and not
    // under the legacy name.
    this.setReasoningLevelForModel(chat.model, reasoningLevel, MANAGED);
    this.clearChatContextUsage(chat, { rerender: false });
    return { sourceModel, model: chat.model, provider: chat.provider, reasoningLevel };
  },

  setQuorvexCreditsRoutePriority(value) {
    const priority = catalog.normalizeQuorvexCreditsRoutePriority(value);
    this.quorvexCreditsRoutePriority = priority;
    set(KEYS.creditsRoutePriority, priority);
    this.syncComposerFooterControls();
  },
  getQuorvexCreditsModelBadgeMeta(model) {
    // Recommended is asked first and wins if a model should count as both.
    if (this.isRecommendedQuorvexCreditsModel(model)) return { kind: 'recommended', label: 'Recommended' };
    return this.isLowQualityQuorvexCreditsModel(model) ? { kind: 'low-quality', label: 'Low quality' } : null;
  },
  getTurnActionCostMeta() {
    return turnCostOf(this.isUseQuorvexCreditsEnabled());
  },
  // Null means that no balance of the managed kind is known, which callers must tell apart from a
  // remaining balance of 0.
  getManagedCreditsRemaining() {
    const balance = this.accountCreditsBalance;
    return balance?.type === MANAGED_TURN_COST.actionCostBalanceType ? balance.remaining : null;
  },
};
