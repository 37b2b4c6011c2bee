import type { ComposerFooterApi, ModelAuthMap, ModelCatalogEntry } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import type { ProviderId } from '../core/records.ts';
import { REASONING_LEVEL_LABELS } from '../models/model-catalog.ts';
import * as notYet from '../not-yet.ts';
import { MANAGED, readManagedAmountOfAccount } from '../settings/balance.ts';
import { byId, el, findById, fromMarkup } from '../ui/dom.ts';
import { getProviderMarkSvg } from '../ui/provider-marks.ts';
import { ADD_MORE_MODELS, keptRetiredModel, ownSubscriptionModels } from './model-options.ts';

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

/** One read of a sign-in state; a read that fails counts as signed out. */
async function attempt<Answer>(what: string, read: () => Promise<Answer> | null): Promise<Answer | null> {
  try {
    return await read();
  } catch (error) {
    console.warn(`Failed to fetch ${what} for models:`, error);
    return null;
  }
}

/** Only where they differ: new options would close the list that the user has just opened. */
function fillSelect(select: HTMLSelectElement, options: readonly HTMLOptionElement[]): void {
  const isSame =
    options.length === select.options.length &&
    options.every((option, index) => option.isEqualNode(select.options[index] ?? null));
  if (!isSame) select.replaceChildren(...options);
}

function effortTitle(provider: ProviderId, modelLabel: string | undefined): string {
  if (provider === 'codex') return `Controls ${modelLabel ?? 'Codex'} reasoning effort budget.`;
  if (provider === 'quorvex') return `Controls ${modelLabel ?? 'Quorvex'} reasoning effort.`;
  return 'Controls Claude Code effort level.';
}

/** The composer's controls: lists to choose from, and what the selection looks like. */
export class ComposerFooter implements ComposerFooterApi {
  constructor(private readonly hub: Hub) {}

  async getModelAuthMap(): Promise<ModelAuthMap> {
    const claude = await attempt('Claude auth status', () => shellBridge()?.getClaudeCliStatus?.() ?? null);
    const codex = await attempt('Codex auth status', () => shellBridge()?.getCodexCliStatus?.() ?? null);
    const planOfCli = this.hub.updateCodexAccountPlanFromStatus(codex);
    const account = await attempt('Codex account status', () =>
      this.hub.setupFlow.getHelperSetup('/setup/codex-account/status'),
    );
    const linked = account?.success === true && account.found === true;
    const planOfAccount = linked && this.hub.updateCodexAccountPlanFromStatus(account);

    const signedIn = {
      claude: claude?.authenticated === true,
      codex: codex?.authenticated === true,
    };
    if (!signedIn.codex && !planOfCli && !planOfAccount) this.hub.clearCodexAccountPlan();
    return signedIn;
  }

  async refreshModelOptions(): Promise<void> {
    const managed = this.hub.isUseQuorvexCreditsEnabled();
    const signedIn = managed ? null : await this.getModelAuthMap();
    const offered = signedIn
      ? ownSubscriptionModels(signedIn, this.hub.isCodexFreeAccount())
      : this.hub.getQuorvexCreditsModels();
    const selected = this.hub.normalizeSelectedModel(this.hub.selectedModel);
    const retired = signedIn && keptRetiredModel(signedIn, selected);

    const isEmpty = offered.length === 0 && !retired;
    // The entry leads to the provider screen.
    const addMore = !managed && findById(notYet.SETUP_INSTALL_SCREEN) !== null;
    this.fillModelSelect(offered, retired, { isEmpty, addMore });
    if (isEmpty) {
      this.syncComposerFooterControls();
      return;
    }
    this.repairSelection(offered, retired, managed);
    this.refreshReasoningOptions();
  }

  refreshReasoningOptions(): void {
    const select = byId('reasoning-level-select', HTMLSelectElement);
    const provider = this.hub.normalizeModelProvider(this.hub.modelProvider);
    const model = this.hub.coerceModelForProvider(provider, this.hub.selectedModel ?? '');
    const level = this.hub.getReasoningLevelForModel(model);
    fillSelect(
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
    this.syncModel();
    const effort = byId('reasoning-level-select', HTMLSelectElement);
    effort.value = this.hub.getReasoningLevelForProvider();
    byId('composer-reasoning-control').classList.toggle('is-disabled', effort.disabled);
    this.syncAutoPlaytest();
    this.hub.syncComposerDropdowns();
    this.hub.maybeSendDiscordPresence();
  }

  getManagedCreditsRemaining(): number | null {
    const { accountCreditsBalance: shown, latestManagedAiCreditsBalance: latest } = this.hub;
    if (shown?.type === MANAGED) return shown.remaining;
    return latest?.remaining ?? readManagedAmountOfAccount(this.hub.latestAccountBalancePayload);
  }

  private fillModelSelect(
    offered: readonly ModelCatalogEntry[],
    retired: ModelCatalogEntry | null,
    { isEmpty, addMore }: { isEmpty: boolean; addMore: boolean },
  ): void {
    const select = byId('model-select', HTMLSelectElement);
    const options = offered.map(({ value }) =>
      el('option', { value }, this.getComposerModelDisplayLabel(value)),
    );
    if (retired) {
      options.push(
        el(
          'option',
          { value: retired.value, hidden: true, dataset: { actionsHiddenCompatibility: true } },
          this.getComposerModelDisplayLabel(retired.value),
        ),
      );
    }
    if (isEmpty) options.push(el('option', { value: '', disabled: true, selected: true }, 'Unavailable'));
    if (addMore) options.push(el('option', { value: ADD_MORE_MODELS }, 'Add more models'));
    fillSelect(select, options);
    select.disabled = false;
    if (isEmpty) select.dataset.emptyProviderState = 'true';
    else delete select.dataset.emptyProviderState;
  }

  /** A model that the route or the signed-in accounts don't run gives way to one that they do. */
  private repairSelection(
    offered: readonly ModelCatalogEntry[],
    retired: ModelCatalogEntry | null,
    managed: boolean,
  ): void {
    const selected = this.hub.normalizeSelectedModel(this.hub.selectedModel);
    const preferred = managed
      ? this.hub.getDefaultQuorvexCreditsModel()
      : this.hub.getDefaultModelForProvider(this.hub.modelProvider);
    const choice =
      offered.find(({ value }) => value === selected) ??
      retired ??
      offered.find(({ value }) => value === preferred) ??
      offered[0];
    if (choice) this.hub.updateModelSelection({ provider: choice.provider, model: choice.value });
  }

  private syncModel(): void {
    const select = byId('model-select', HTMLSelectElement);
    const isEmpty = select.dataset.emptyProviderState === 'true';
    if (!isEmpty && this.hub.selectedModel) select.value = this.hub.selectedModel;
    const model = isEmpty ? '' : select.value || this.hub.selectedModel || '';

    byId('composer-model-icon').replaceChildren(
      fromMarkup(getProviderMarkSvg(this.hub.normalizeModelProvider(this.hub.modelProvider))),
    );
    const { classList } = byId('composer-model-control');
    classList.toggle('is-disabled', select.disabled);
    classList.toggle('has-empty-provider-state', isEmpty);
    classList.toggle('has-low-quality-warning', !isEmpty && this.hub.isLowQualityQuorvexCreditsModel(model));
    classList.toggle('has-recommended-badge', !isEmpty && this.hub.isRecommendedQuorvexCreditsModel(model));
  }

  private syncAutoPlaytest(): void {
    const control = byId('composer-auto-playtest-control');
    const isOn = this.hub.autoPlaytest;
    control.classList.toggle('is-active', isOn);
    control.classList.toggle('is-inactive', !isOn);
    control.setAttribute('aria-pressed', String(isOn));
    control.title = `Auto playtest is ${isOn ? 'on' : 'off'}`;
  }
}
