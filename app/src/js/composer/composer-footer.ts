import { accountOnScreen } from '../core/accounts.ts';
import type { ComposerFooterApi, ModelAuthMap, ModelCatalogEntry } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import type { ModelSelection, ProviderId } from '../core/records.ts';
import { REASONING_LEVEL_LABELS } from '../models/model-catalog.ts';
import { byId, el } from '../ui/dom.ts';
import { replaceChanged } from '../ui/replace-changed.ts';
import { syncFooterControls } from './footer-controls.ts';
import { ADD_MORE_MODELS, currentModel, keptRetiredModel, ownSubscriptionModels } from './model-options.ts';
import { readSignIns, recordCodexPlan, type SignIns, toAuthMap, UNKNOWN_SIGN_INS } from './sign-ins.ts';

/** In the composer the hyphen stands after "GPT"; the catalog's labels have none. */
const DISPLAY_LABELS: ReadonlyMap<string, string> = new Map([
  ['gpt-6-astra', 'GPT-6 Astra'],
  ['gpt-6.1-sol', 'GPT-6.1 Sol'],
  ['gpt-6-luna', 'GPT-6 Luna'],
  ['gpt-5.6-terra', 'GPT-5.6 Terra'],
  ['gpt-5.5', 'GPT-5.5'],
  ['gpt-5.4', 'GPT-5.4'],
  ['gpt-5.4-mini', 'GPT-5.4 mini'],
  ['gpt-5.3-codex', 'GPT-5.3 Codex'],
  ['gpt-5.2-codex', 'GPT-5.2 Codex'],
  ['gpt-5.3-codex-spark', 'GPT-5.3 Spark'],
  ['quorvex-glint', 'Quorvex Glint'],
  ['claude-opus-5-5[1m]', 'Claude Opus 5.5'],
  ['claude-fable-5-1[1m]', 'Claude Fable 5.1'],
  ['claude-sonnet-5-5', 'Claude Sonnet 5.5'],
]);

interface ModelList {
  offered: readonly ModelCatalogEntry[];
  /** The selected model, when it still runs but can't be picked any more. */
  retired: ModelCatalogEntry | null;
}

function fillModelSelect({ offered, retired }: ModelList, managed: boolean): void {
  const select = byId('model-select', HTMLSelectElement);
  const options = offered.map(({ value, label }) => el('option', { value }, label));
  if (retired) {
    const dataset = { actionsHiddenCompatibility: true };
    options.push(el('option', { value: retired.value, hidden: true, dataset }, retired.label));
  }
  const isEmpty = options.length === 0;
  if (isEmpty) options.push(el('option', { value: '', disabled: true, selected: true }, 'Unavailable'));
  if (!managed) options.push(el('option', { value: ADD_MORE_MODELS }, 'Add more models'));
  replaceChanged(select, options);
  if (isEmpty) select.dataset.emptyProviderState = 'true';
  else delete select.dataset.emptyProviderState;
}

function effortTitle(provider: ProviderId, modelLabel: string | undefined): string {
  if (provider === 'codex') return `Controls ${modelLabel ?? 'Codex'} reasoning effort budget.`;
  if (provider === 'quorvex') return `Controls ${modelLabel ?? 'Quorvex'} reasoning effort.`;
  return 'Controls Claude Code effort level.';
}

/** The composer's controls: lists to choose from, and what the selection looks like. */
export class ComposerFooter implements ComposerFooterApi {
  private refreshes = 0;
  private latestRefresh: Promise<void> = Promise.resolve();
  private lastSignIns = UNKNOWN_SIGN_INS;
  private shownSelection: ModelSelection | null = null;

  constructor(private readonly hub: Hub) {
    // The next turn carries the selection, so the composer must show it, also when whoever changed it didn't redraw.
    hub.store.subscribe('modelSelection', () =>
      queueMicrotask(() => {
        if (this.shownSelection !== hub.store.get('modelSelection')) this.refreshReasoningOptions();
      }),
    );
  }

  async getModelAuthMap(): Promise<ModelAuthMap> {
    const signIns = await readSignIns(this.hub);
    recordCodexPlan(this.hub, signIns);
    // The plan decides which levels there are.
    this.refreshReasoningOptions();
    return toAuthMap(signIns);
  }

  refreshModelOptions(): Promise<void> {
    this.refreshes += 1;
    this.latestRefresh = this.rebuildModelList(this.refreshes);
    return this.latestRefresh;
  }

  refreshReasoningOptions(): void {
    const select = byId('reasoning-level-select', HTMLSelectElement);
    const provider = this.hub.normalizeModelProvider(this.hub.modelProvider);
    const model = currentModel(this.hub);
    const level = this.hub.getReasoningLevelForModel(model);
    replaceChanged(
      select,
      this.hub
        .getVisibleReasoningLevelsForModel(model)
        .map((value) => el('option', { value }, REASONING_LEVEL_LABELS[value])),
    );
    this.hub.setReasoningLevelForModel(model, level);
    select.value = level;
    select.disabled = this.hub.getSupportedReasoningLevelsForModel(model).length <= 1;
    select.title = effortTitle(provider, this.hub.getModelConfig(model)?.label);
    this.syncComposerFooterControls();
  }

  getComposerModelDisplayLabel(model: string = this.hub.selectedModel ?? ''): string {
    return DISPLAY_LABELS.get(this.hub.normalizeSelectedModel(model)) ?? (model || 'Model');
  }

  syncComposerFooterControls(): void {
    this.shownSelection = this.hub.store.get('modelSelection');
    syncFooterControls(this.hub);
    this.hub.syncComposerDropdowns();
    this.hub.maybeSendDiscordPresence();
  }

  private async rebuildModelList(refresh: number): Promise<void> {
    const { hub } = this;
    if (hub.isUseQuorvexCreditsEnabled()) {
      this.offer({ offered: hub.getQuorvexCreditsModels(), retired: null }, true);
      return;
    }
    // The CLIs may take seconds. Until then their last answer fills the list, but moves no selection.
    fillModelSelect(this.ownModels(this.lastSignIns), false);
    this.refreshReasoningOptions();
    const signIns = await readSignIns(hub);
    // A newer refresh makes the list now, so this one's caller waits for it.
    if (refresh !== this.refreshes) return this.latestRefresh;
    this.lastSignIns = signIns;
    recordCodexPlan(hub, signIns);
    this.offer(this.ownModels(signIns), false);
  }

  private ownModels(signIns: SignIns): ModelList {
    const selected = this.hub.normalizeSelectedModel(this.hub.selectedModel);
    const signedIn = toAuthMap(signIns, this.hub.getProviderForModel(selected));
    return {
      offered: ownSubscriptionModels(signedIn, this.hub.isCodexFreeAccount()),
      retired: keptRetiredModel(signedIn, selected),
    };
  }

  /** A model that the route or the signed-in accounts don't run gives way to one that they do, if there is one. */
  private offer(list: ModelList, managed: boolean): void {
    const { hub } = this;
    fillModelSelect(list, managed);
    const find = (model: string) => list.offered.find(({ value }) => value === model);
    const preferred = managed
      ? hub.getDefaultQuorvexCreditsModel()
      : hub.getDefaultModelForProvider(hub.modelProvider);
    const choice =
      find(hub.normalizeSelectedModel(hub.selectedModel)) ??
      list.retired ??
      find(preferred) ??
      list.offered[0];
    // The list may be the wrong one while the route isn't known.
    if (choice && accountOnScreen(hub).choices)
      hub.updateModelSelection({ provider: choice.provider, model: choice.value });
    this.refreshReasoningOptions();
  }
}
