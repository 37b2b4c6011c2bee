/** A star pins a model together with the effort it has then. Each route has its own; they stay on this machine. */
import type { Hub } from '../../core/hub.ts';
import { isRecord, readList } from '../../core/outside-values.ts';
import { getJSON, setJSON } from '../../core/storage.ts';
import { findSavedModel } from '../../models/model-catalog.ts';
import type { MenuData, ModelOption } from './menu-data.ts';

const STARRED_MODELS_STORAGE_KEY = 'quorvex_starred_models_v1';

interface StarredModelPreset {
  model: string;
  effort: string | null;
  mode: 'credits' | 'subscription';
}

export interface StarredRow {
  option: ModelOption;
  /** Empty for a preset without one. */
  effort: string;
}

const modeOf = (hub: Hub) => (hub.isUseQuorvexCreditsEnabled() ? 'credits' : 'subscription');

function readStoredEntries(): Readonly<Record<string, unknown>>[] {
  return readList(getJSON(STARRED_MODELS_STORAGE_KEY, [])).filter(isRecord);
}

export function readComposerStarredModels(hub: Hub): StarredModelPreset[] {
  const mode = modeOf(hub);
  const presets = new Map<string, StarredModelPreset>();
  for (const { model: storedModel, effort: storedEffort, mode: storedMode } of readStoredEntries()) {
    if (storedMode !== mode || typeof storedModel !== 'string') continue;
    // A model that has been renamed since may have been starred under both names.
    const model = findSavedModel(storedModel) ?? storedModel;
    const effort = typeof storedEffort === 'string' ? storedEffort : null;
    presets.set(`${model} ${effort}`, { model, effort, mode });
  }
  return [...presets.values()];
}

function writeComposerStarredModels(hub: Hub, modeEntries: readonly StarredModelPreset[]): void {
  const others = readStoredEntries().filter(({ mode }) => mode !== modeOf(hub));
  try {
    setJSON(STARRED_MODELS_STORAGE_KEY, [...others, ...modeEntries]);
  } catch (error) {
    console.warn('Failed to save starred models:', error);
  }
}

/** With an effort it removes that one preset. Without, it removes all of the model's, or adds its first. */
export function toggleComposerModelStar(hub: Hub, model: string, presetEffort?: string): void {
  if (!model) return;
  const presets = readComposerStarredModels(hub);
  const isMeant = (preset: StarredModelPreset) =>
    preset.model === model && (presetEffort === undefined || (preset.effort ?? '') === presetEffort);
  const kept = presets.filter((preset) => !isMeant(preset));
  if (presetEffort === undefined && kept.length === presets.length) {
    kept.push({ model, effort: hub.getReasoningLevelForModel(model), mode: modeOf(hub) });
  }
  writeComposerStarredModels(hub, kept);
}

/** The presets whose model the picker lists now. */
export function getComposerStarredRows(hub: Hub, { providerOptions }: MenuData): StarredRow[] {
  const options = Object.values(providerOptions).flat();
  return readComposerStarredModels(hub).flatMap(({ model, effort }) => {
    const option = options.find(({ value }) => value === model);
    return option ? [{ option, effort: effort ?? '' }] : [];
  });
}
