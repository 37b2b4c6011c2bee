import type { Hub } from '../core/hub.ts';
import { getModelConfig } from '../models/model-catalog.ts';
import { byId, el } from '../ui/dom.ts';

/** Offers the models of the route in force. A choice made on the other route still shows, but can't be chosen anew. */
export function syncCodexPlaytestSubagentSelect(hub: Hub): void {
  const select = byId('codex-playtest-subagent-select', HTMLSelectElement);
  const current = hub.getEffectiveCodexPlaytestSubagentModelPreference();
  const options = hub.getCodexPlaytestSubagentModelOptions();
  select.replaceChildren(...options.map(({ value, label }) => el('option', { value }, label)));
  const model = options.some(({ value }) => value === current) ? null : getModelConfig(current);
  if (model?.provider === 'codex') {
    select.append(
      el(
        'option',
        { value: model.value, hidden: true, dataset: { actionsHiddenCompatibility: true } },
        model.label,
      ),
    );
  }
  select.value = current;
  const syncCodexPlaytestSubagentSelectLabel = () => {
    byId('codex-playtest-subagent-selected-label').textContent = select.selectedOptions[0]?.text ?? 'Auto';
  };
  // A property, since this runs each time the settings open.
  select.onchange = syncCodexPlaytestSubagentSelectLabel;
  syncCodexPlaytestSubagentSelectLabel();
  hub.syncComposerDropdown('codex-playtest-subagent-control');
}
