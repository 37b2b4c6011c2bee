/*
 * Keeps the selected provider, model and reasoning levels in the hub's store and carries changes
 * from there to local storage. Operations hand a patch to updateModelSelection, which ignores one
 * without effect and otherwise replaces the whole row; the subscriber set up by
 * initModelSelectionPersistence then writes the fields that differ. That subscriber must be in
 * place before changes can outlast the session. The route in force decides which table of levels
 * is read and which models are on offer. The playtest model goes its own way and is written to
 * storage directly.
 */
import type { ModelSelectionOperations } from '../../core/contracts/composer.ts';
import type { Hub } from '../../core/hub.ts';
import type { ModelSelection } from '../../core/records.ts';
import { KEYS, reasoningLevelKey, set } from '../../core/storage.ts';
import * as catalog from '../../models/model-catalog.ts';
import { isModelAvailableOnPlatform } from '../../models/release-availability.ts';
import { afterPaint } from '../../ui/after-paint.ts';
import { findById } from '../../ui/dom.ts';
import { notePickedModel } from './picked-model.ts';

/**
 * Changes to levels and fast modes are not traced; a patch with only those passes without a log
 * line.
 */
const TRACED_MODEL_SELECTION_KEYS = ['model', 'provider', 'useQuorvexCredits'] as const;
const TRACED_CALLERS = 6;

type Levels = ModelSelection['reasoningLevelsByModel'];

/**
 * Looks only at the fields in the patch and compares by identity. A new levels object therefore
 * counts as a change even when its contents are equal, which is why setReasoningLevelForModel
 * checks the level itself first.
 */
function changesAnything<Row extends object>(current: Row, patch: Partial<Row>): boolean {
  return Object.entries(patch).some(([field, value]) => value !== Reflect.get(current, field));
}

/** A model that changed although nobody picked one can be traced to the code that changed it. */
function logChanges(current: ModelSelection, patch: Partial<ModelSelection>): void {
  const changes = TRACED_MODEL_SELECTION_KEYS.filter(
    (key) => key in patch && patch[key] !== current[key],
  ).map((key) => `${key}: ${current[key] ?? '(unset)'} -> ${patch[key]}`);
  if (changes.length === 0) return;
  // The first line is the error's own; the next two are this function and the operation that called it.
  const callers = (new Error().stack ?? '')
    .split('\n')
    .slice(3, 3 + TRACED_CALLERS)
    .map((frame) => frame.trim().replace(/^at /, ''));
  console.info(`[MODEL] ${changes.join('; ')} | ${callers.join(' <- ')}`);
}

/**
 * With { a: 'low' } before and { a: 'low', b: 'high' } now, only the key of b is written. Without
 * earlier levels all are written. A model that drops out of the table keeps its stored key.
 */
function storeLevels(levels: Levels, before: Levels | undefined, credits: boolean): void {
  for (const [model, level] of Object.entries(levels)) {
    if (level !== before?.[model]) set(reasoningLevelKey(model, { credits }), level);
  }
}

/** Writes what changed, and only that. */
function persist(selection: ModelSelection, before: Partial<ModelSelection>): void {
  // An empty provider or model is not written, so storage keeps the last usable value for the next
  // start.
  if (selection.provider && selection.provider !== before.provider)
    set(KEYS.modelProvider, selection.provider);
  if (selection.model && selection.model !== before.model) set(KEYS.selectedModel, selection.model);
  // The two keys are written together as opposites, because seedManagedRoute falls back on the
  // second when the first is missing.
  if (selection.useQuorvexCredits !== before.useQuorvexCredits) {
    set(KEYS.useQuorvexCredits, selection.useQuorvexCredits === true);
    set(KEYS.byoSubscription, selection.useQuorvexCredits !== true);
  }
  if (selection.codexFastMode !== before.codexFastMode) {
    set(KEYS.codexFastMode, selection.codexFastMode === true);
  }
  if (selection.quorvexCreditsFastMode !== before.quorvexCreditsFastMode) {
    set(KEYS.quorvexCreditsFastMode, selection.quorvexCreditsFastMode === true);
  }
  storeLevels(selection.reasoningLevelsByModel, before.reasoningLevelsByModel, false);
  storeLevels(selection.creditsReasoningLevelsByModel, before.creditsReasoningLevelsByModel, true);
}

export const modelSelection: ModelSelectionOperations & ThisType<Hub> = {
  updateModelSelection(patch) {
    const current = this.store.get('modelSelection');
    // Returning early keeps the very same row object in the store. No subscriber runs, and
    // selectModel can tell by identity that nothing changed.
    if (!changesAnything(current, patch)) return;
    logChanges(current, patch);
    this.store.set('modelSelection', { ...current, ...patch });
  },
  updateCredits(patch) {
    const current = this.store.get('credits');
    if (changesAnything(current, patch)) this.store.set('credits', { ...current, ...patch });
  },
  initModelSelectionPersistence() {
    this.store.subscribe('modelSelection', (selection, before) => {
      // Without an earlier row the comparison is against an empty one, so every value that is set
      // gets written.
      persist(selection, before ?? {});
      // A chat opened while the provider still read "claude" can be prewarmed only now.
      const becameCodex = selection.provider === 'codex' && before?.provider !== 'codex';
      if (becameCodex) this.maybePrewarmActiveCodexSession();
    });
  },

  // ---- provider and model

  getChatProvider(chat, fallback) {
    // The chat's own provider comes first. Failing that, a session id of exactly one kind decides;
    // with both or neither, the fallback or the current provider counts.
    if (typeof chat?.provider === 'string' && chat.provider.trim()) {
      return catalog.normalizeModelProvider(chat.provider);
    }
    if (chat?.codexThreadId && !chat.claudeSessionId) return 'codex';
    if (chat?.claudeSessionId && !chat.codexThreadId) return 'claude';
    return catalog.normalizeModelProvider(fallback ?? this.modelProvider);
  },
  // Moves the selection to a provider and takes the open chat along. The current model stays if it
  // is offered there, otherwise a default replaces it.
  setModelProvider(provider) {
    const wanted = catalog.normalizeModelProvider(provider);
    const selected = this.selectedModel ?? '';
    const managed = this.isUseQuorvexCreditsEnabled();
    const model = managed
      ? this.coerceQuorvexCreditsModel(selected)
      : this.coerceModelForProvider(wanted, selected);
    // On the managed route the model decides the provider: if the coerced model belongs to codex,
    // asking for claude still ends at codex. On the own subscription the wanted provider stands.
    this.selectModel((managed && catalog.getProviderForModel(model)) || wanted, model);

    const chat = this.store.getActiveChat();
    if (!chat) return;
    // Compared after selectModel, so the chat receives the provider that was settled on and not
    // the one asked for.
    if (chat.provider !== this.modelProvider) {
      chat.provider = catalog.normalizeModelProvider(this.modelProvider);
      this.saveProjects();
    }
    this.renderMessages();
  },
  selectModel(provider, model) {
    // Held for the identity check below. The store replaces this object only when the patch really
    // changed something.
    const before = this.store.get('modelSelection');
    this.updateModelSelection({ provider, model });
    this.applyDefaultAutoPlaytestForMode();
    // Nobody waits for the refresh, so its failure has to be caught here and ends as a warning.
    const refresh = () => {
      this.refreshModelOptions().catch((error: unknown) => {
        console.warn('Failed to refresh model options after provider change:', error);
      });
    };
    if (this.store.get('modelSelection') === before) {
      // The footer shows it already. Who has signed in meanwhile may be asked later.
      afterPaint(refresh);
      return;
    }
    this.renderComposerContextUsage();
    // Before its first wait it draws the whole footer.
    refresh();
  },
  // Unlike selectModel, this marks the model as the user's own pick for the open chat. The chat's
  // record isn't touched here.
  pickModel(provider, model) {
    notePickedModel(this);
    this.updateModelSelection({ provider, model });
    this.applyDefaultAutoPlaytestForMode();
    this.refreshReasoningOptions();
  },
  // The match is made on the normalised name. A model that the provider doesn't offer, or an empty
  // one, becomes the provider's default.
  coerceModelForProvider(provider, model) {
    const wanted = catalog.normalizeSelectedModel(model);
    const offered = this.getModelsForProvider(provider).some((entry) => entry.value === wanted);
    return offered ? wanted : this.getDefaultModelForProvider(provider);
  },

  // ---- reasoning levels

  getSupportedReasoningLevelsForModel(model, options = {}) {
    // The account kind matters as well as the route: a free Codex account can have a different
    // ladder for the same model.
    return catalog.getSupportedReasoningLevelsForModel(
      model ?? this.selectedModel,
      options.useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled(),
      this.isCodexFreeAccount(),
    );
  },
  getVisibleReasoningLevelsForModel(model, options) {
    // The managed ladder is the same for every model, so this is the supported ladder on both routes.
    return this.getSupportedReasoningLevelsForModel(model, options);
  },
  normalizeReasoningLevelForModel(model, level, options = {}) {
    return catalog.normalizeReasoningLevelForModel(
      model,
      level,
      options.useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled(),
      this.isCodexFreeAccount(),
    );
  },
  getReasoningLevelForModel(model, options = {}) {
    const managed = options.useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled();
    const value = catalog.normalizeSelectedModel(model ?? this.selectedModel);
    // Each route has its own table, so one model can be set to low on one and high on the other.
    const levels = managed ? this.quorvexCreditsReasoningLevelsByModel : this.reasoningLevelsByModel;
    const route = { useQuorvexCredits: managed };
    return (
      this.normalizeReasoningLevelForModel(value, levels[value] ?? '', route) ||
      this.getDefaultReasoningLevelForModel(value, route)
    );
  },
  setReasoningLevelForModel(model, level, options = {}) {
    const managed = options.useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled();
    const value = catalog.normalizeSelectedModel(model);
    const route = { useQuorvexCredits: managed };
    // An unsupported level is replaced by the route's default for the model before it is stored,
    // so callers may pass a level that came from another model.
    const wanted =
      this.normalizeReasoningLevelForModel(value, level, route) ||
      this.getDefaultReasoningLevelForModel(value, route);
    const levels = managed ? this.quorvexCreditsReasoningLevelsByModel : this.reasoningLevelsByModel;
    if (levels[value] === wanted) return;
    // The table is copied, not changed in place: the persistence compares old and new tables and
    // would miss an edit to a shared object.
    if (managed) this.quorvexCreditsReasoningLevelsByModel = { ...levels, [value]: wanted };
    else this.reasoningLevelsByModel = { ...levels, [value]: wanted };
  },

  // ---- the Codex account and its threads

  invalidateCodexThreadForModelChange(chat, sourceModel, targetModel) {
    // Cuts the chat off from its Codex thread when the model really changes. Returns whether there
    // was a session to lose.
    if (!chat) return false;
    const source = catalog.normalizeSelectedModel(sourceModel);
    // Two names that normalise to the same model are no change, so a mere renaming keeps the
    // thread.
    if (source === catalog.normalizeSelectedModel(targetModel)) return false;
    // A source from another provider has nothing to cut, unless the chat still carries a thread
    // id.
    if (catalog.getProviderForModel(source) !== 'codex' && !chat.codexThreadId) return false;
    // Must be read before the two fields are reset, or the answer would always be false.
    const hadSession = Boolean(chat.codexThreadId) || chat.hasHistory === true;
    chat.codexThreadId = null;
    chat.hasHistory = false;
    return hadSession;
  },

  // ---- the model that runs playtests during Codex turns

  normalizeCodexPlaytestSubagentModelPreference(value) {
    // What isn't a Codex model ends at the automatic value too, so the result is either that or a
    // Codex model.
    if (catalog.isAutomaticPreference(value)) return catalog.DEFAULT_CODEX_PLAYTEST_SUBAGENT_MODEL;
    const model = catalog.normalizeSelectedModel(value);
    return catalog.getProviderForModel(model) === 'codex'
      ? model
      : catalog.DEFAULT_CODEX_PLAYTEST_SUBAGENT_MODEL;
  },
  getCodexPlaytestSubagentModelOptions() {
    const managed = this.isUseQuorvexCreditsEnabled();
    const offered = this.getModelsForProvider('codex').filter(({ value }) => {
      // The managed list alone decides on that route. The hidden models and the limits of a free
      // account apply only to the own subscription.
      if (managed) return catalog.QUORVEX_CREDITS_MODEL_VALUES.has(value);
      if (catalog.QUORVEX_ACTIONS_HIDDEN_MODEL_VALUES.has(value)) return false;
      return !this.isCodexFreeAccount() || catalog.CODEX_FREE_ALLOWED_MODELS.has(value);
    });
    return [
      { value: catalog.DEFAULT_CODEX_PLAYTEST_SUBAGENT_MODEL, label: 'Automatic' },
      ...offered.map(({ value, label }) => ({ value, label })),
    ];
  },
  // Gives the model to use right now. The saved preference stays as it is, so a choice that the
  // current route or account refuses counts again once the conditions allow it.
  getEffectiveCodexPlaytestSubagentModelPreference(options = {}) {
    const preference = this.normalizeCodexPlaytestSubagentModelPreference(this.codexPlaytestSubagentModel);
    const automatic = catalog.DEFAULT_CODEX_PLAYTEST_SUBAGENT_MODEL;
    if (preference === automatic || !isModelAvailableOnPlatform(preference)) return automatic;
    if (options.useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled()) {
      return catalog.QUORVEX_CREDITS_MODEL_VALUES.has(preference) ? preference : automatic;
    }
    const refused = this.isCodexFreeAccount() && !catalog.CODEX_FREE_ALLOWED_MODELS.has(preference);
    return refused ? automatic : preference;
  },
  setCodexPlaytestSubagentModelPreference(value) {
    const preference = this.normalizeCodexPlaytestSubagentModelPreference(value);
    this.codexPlaytestSubagentModel = preference;
    set(KEYS.codexPlaytestSubagentModel, preference);
    // The select may not be on the page; the preference is stored either way.
    const select = findById('codex-playtest-subagent-select');
    if (select instanceof HTMLSelectElement) select.value = preference;
  },
};
