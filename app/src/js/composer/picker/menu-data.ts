/** What the picker lists, read from the model select, and which of its tabs is open. */
import type { ProviderId } from '../../core/records.ts';
import {
  COMPOSER_MODEL_PROVIDER_ORDER,
  getProviderForModel,
  QUORVEX_CREDITS_HIDDEN_MODEL_VALUES,
} from '../../models/model-catalog.ts';
import { ADD_MORE_MODELS } from '../model-options.ts';
import { listedOptions } from './dropdown-table.ts';

/**
 * Shares one type with the provider ids, so it must differ from each of them.
 */
export const STARRED_TAB = '__starred';

export type PickerTab = ProviderId | typeof STARRED_TAB;

export interface ModelOption {
  value: string;
  label: string;
  selected: boolean;
  disabled: boolean;
  provider: ProviderId;
}

export interface MenuData {
  providerOptions: Record<ProviderId, ModelOption[]>;
  /**
   * Kept apart from the models, so it never counts towards a provider having something to list.
   */
  addMoreOption: { value: string; label: string } | null;
}

const TAB_LABELS = {
  [STARRED_TAB]: 'Starred',
  quorvex: 'Quorvex',
  codex: 'OpenAI',
  claude: 'Anthropic',
} as const satisfies Record<PickerTab, string>;

export const getComposerModelProviderLabel = (tab: PickerTab): string => TAB_LABELS[tab];

export function getComposerModelMenuData(select: HTMLSelectElement, managed: boolean): MenuData {
  const data: MenuData = { providerOptions: { quorvex: [], codex: [], claude: [] }, addMoreOption: null };
  for (const { value, text: label, disabled } of listedOptions(select)) {
    // The hidden models are left out only under managed credits. Options with an empty value are
    // dropped in either case.
    if (!value || (managed && QUORVEX_CREDITS_HIDDEN_MODEL_VALUES.has(value))) continue;
    if (value === ADD_MORE_MODELS) {
      data.addMoreOption = { value, label };
      continue;
    }
    const provider = getProviderForModel(value);
    // Quorvex's own models are listed only when managed is true. A value without a known provider
    // is dropped, because there is no tab to put it in.
    if (!provider || (provider === 'quorvex' && !managed)) continue;
    data.providerOptions[provider].push({
      value,
      label,
      disabled,
      provider,
      selected: value === select.value,
    });
  }
  return data;
}

export function providersWithModels({ providerOptions }: MenuData): ProviderId[] {
  // Filtering the fixed order, and not the data's keys, is what decides the order of the tabs and
  // which provider resolveComposerModelPickerTab falls back to first.
  return COMPOSER_MODEL_PROVIDER_ORDER.filter((provider) => providerOptions[provider].length > 0);
}

export function getComposerModelPickerOpenTabs(data: MenuData): PickerTab[] {
  return [STARRED_TAB, ...providersWithModels(data)];
}

/** The tab of a model's provider, when that has anything to list. */
export function getInitialComposerModelMenuProvider(model: string, data: MenuData): ProviderId | null {
  const provider = model ? getProviderForModel(model) : null;
  return provider && data.providerOptions[provider].length > 0 ? provider : null;
}

/** Null when there is no model to list. */
export function resolveComposerModelPickerTab(
  requested: PickerTab | null,
  data: MenuData,
  selectedModel: string,
): PickerTab | null {
  // A requested tab holds only while it is open: a provider whose models have all gone gives way
  // to the selected model's provider, then to the first one with models. The starred tab is open
  // whatever the data holds, so a request for it stands even with no models listed.
  if (requested && getComposerModelPickerOpenTabs(data).includes(requested)) return requested;
  return getInitialComposerModelMenuProvider(selectedModel, data) ?? providersWithModels(data)[0] ?? null;
}
