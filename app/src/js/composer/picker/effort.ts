/** The selected model's effort and speed. The reasoning select holds the levels, and every change goes through it. */
import type { Hub } from '../../core/hub.ts';
import { byId } from '../../ui/dom.ts';
import { currentModel } from '../model-options.ts';
import { chooseValue } from './dropdown-table.ts';

export interface EffortState {
  levels: { value: string; label: string }[];
  index: number;
  /** Where the model's default level stands; -1 when it is none of these. */
  defaultIndex: number;
  fast: { supported: boolean; managed: boolean; enabled: boolean };
}

const reasoningSelect = () => byId('reasoning-level-select', HTMLSelectElement);

export function hasComposerEffortLadder(): boolean {
  const { disabled, options } = reasoningSelect();
  const hasModel = byId('model-select').dataset.emptyProviderState !== 'true';
  return hasModel && !disabled && options.length > 1;
}

/** Null when there is nothing to choose. */
export function getComposerEffortState(hub: Hub): EffortState | null {
  if (!hasComposerEffortLadder()) return null;
  const select = reasoningSelect();
  const levels = [...select.options].map(({ value, text }) => ({ value, label: text }));
  const model = currentModel(hub);
  const defaultLevel = hub.getDefaultReasoningLevelForModel(model);
  const managed = hub.supportsQuorvexCreditsFastModeForModel(model);
  return {
    levels,
    index: Math.max(0, select.selectedIndex),
    defaultIndex: levels.findIndex(({ value }) => value === defaultLevel),
    fast: {
      managed,
      supported: managed || hub.supportsFastModeForModel(model),
      enabled: hub.shouldUseQuorvexCreditsFastModeForModel(model) || hub.shouldUseFastModeForModel(model),
    },
  };
}

/** A level that the model doesn't offer is ignored. */
export function selectComposerReasoningLevel(level: string): void {
  const select = reasoningSelect();
  const isOffered = [...select.options].some(({ value }) => value === level);
  if (isOffered && level !== select.value) chooseValue(select, level);
}

/** Past an end, the level stays as it is. */
export function commitComposerEffortIndex(index: number): void {
  selectComposerReasoningLevel(reasoningSelect().options[index]?.value ?? '');
}

export function toggleComposerEffortFast(hub: Hub): void {
  const fast = getComposerEffortState(hub)?.fast;
  if (!fast?.supported) return;
  if (fast.managed) hub.setQuorvexCreditsFastMode(!fast.enabled);
  else hub.setCodexFastMode(!fast.enabled);
}

export function resetComposerEffort(hub: Hub): void {
  const state = getComposerEffortState(hub);
  if (!state) return;
  if (state.fast.enabled) toggleComposerEffortFast(hub);
  commitComposerEffortIndex(state.defaultIndex);
}
