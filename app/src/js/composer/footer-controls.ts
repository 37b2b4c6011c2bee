/** Makes the composer's chips, and the rows of its extras panel, show the selection. */
import type { ElementId } from '../core/element-ids.ts';
import type { Hub } from '../core/hub.ts';
import { QUORVEX_CREDITS_ROUTE_PRIORITY_LABELS, REASONING_LEVEL_LABELS } from '../models/model-catalog.ts';
import { byId, el, fromMarkup, setShown, setText } from '../ui/dom.ts';
import { getProviderMarkSvg } from '../ui/provider-marks.ts';
import { replaceChanged } from '../ui/replace-changed.ts';
import { currentModel } from './model-options.ts';
import { hasComposerEffortLadder } from './picker/effort.ts';

function setPressed(id: ElementId, isOn: boolean): void {
  const control = byId(id);
  control.classList.toggle('is-active', isOn);
  control.classList.toggle('is-inactive', !isOn);
  control.ariaPressed = String(isOn);
}

export function syncFooterControls(hub: Hub): void {
  const model = currentModel(hub);
  syncModelTrigger(hub, model);
  syncEffort(hub, model);
  syncOwnFastControl(hub, model);
  syncQuorvexCreditsFastControl(hub, model);
  syncRoutePriority(hub);
  setPressed('composer-auto-playtest-control', hub.autoPlaytest);
  byId('composer-auto-playtest-control').title = `Auto playtest is ${hub.autoPlaytest ? 'on' : 'off'}`;
}

function syncModelTrigger(hub: Hub, model: string): void {
  const select = byId('model-select', HTMLSelectElement);
  const isEmpty = select.dataset.emptyProviderState === 'true';
  if (!isEmpty) select.value = model;
  const isLowQuality = !isEmpty && hub.isLowQualityQuorvexCreditsModel(model);
  const name = isEmpty ? 'Unavailable' : hub.getComposerModelDisplayLabel(model);
  const badge = el('span', { class: 'composer-model-badge composer-model-badge-low-quality' }, 'Low quality');
  replaceChanged(byId('composer-model-label'), [
    el('span', { class: 'composer-model-name' }, name),
    ...(isLowQuality ? [badge] : []),
  ]);

  const provider = hub.normalizeModelProvider(hub.modelProvider);
  const logo = `composer-provider-logo composer-provider-logo-${provider}`;
  replaceChanged(byId('composer-model-icon'), [
    el('span', { class: logo }, fromMarkup(getProviderMarkSvg(provider))),
  ]);

  const isFast = hub.shouldUseFastModeForModel(model) || hub.shouldUseQuorvexCreditsFastModeForModel(model);
  setShown('composer-model-fast-badge', isFast && !isEmpty);
  const { classList } = byId('composer-model-control');
  classList.toggle('has-empty-provider-state', isEmpty);
  classList.toggle('has-low-quality-warning', isLowQuality);
  classList.toggle('has-recommended-badge', !isEmpty && hub.isRecommendedQuorvexCreditsModel(model));
}

function syncEffort(hub: Hub, model: string): void {
  const level = hub.getReasoningLevelForModel(model);
  byId('reasoning-level-select', HTMLSelectElement).value = level;
  setText(byId('composer-reasoning-label'), REASONING_LEVEL_LABELS[level]);
  setText(byId('composer-model-effort'), hasComposerEffortLadder() ? REASONING_LEVEL_LABELS[level] : '');
}

function syncOwnFastControl(hub: Hub, model: string): void {
  const isOn = hub.shouldUseFastModeForModel(model);
  const isSupported = hub.supportsFastModeForModel(model);
  setShown('composer-fast-mode-control', isSupported);
  setShown('composer-fast-mode-separator', isSupported);
  setPressed('composer-fast-mode-control', isOn);
  setText(byId('composer-fast-mode-secondary'), `Turn fast mode ${isOn ? 'off' : 'on'}`);
}

function getQuorvexCreditsFastModeCopy(hub: Hub, model: string, enabled: boolean) {
  const multiplierLabel = `${hub.getQuorvexCreditsFastModeCostMultiplier()}×`;
  const label = hub.getComposerModelDisplayLabel(model);
  const state = enabled ? 'on' : 'off';
  const hasFreeLevels = model === 'gpt-6-luna';
  const cost = hasFreeLevels
    ? `${multiplierLabel} ${label}'s paid credit rate per request`
    : `${multiplierLabel} the normal ${label} credits per request`;
  const note = hasFreeLevels
    ? 'Fast is never free, even on Medium. Same model at priority; typically ~1.5× faster, not guaranteed.'
    : 'Same model, served at priority. Typically ~1.5× faster, but speed varies per request.';
  const ariaLabel = `Fast mode ${state}. Costs ${cost}.`;
  return { multiplierLabel, title: `Fast mode is ${state}`, cost, note, ariaLabel };
}

function syncQuorvexCreditsFastControl(hub: Hub, model: string): void {
  const isSupported = hub.supportsQuorvexCreditsFastModeForModel(model);
  const isOn = hub.shouldUseQuorvexCreditsFastModeForModel(model);
  setShown('composer-credits-fast', isSupported);
  setShown('composer-credits-fast-separator', isSupported);
  setPressed('composer-credits-fast-control', isOn);
  if (!isSupported) return;
  const copy = getQuorvexCreditsFastModeCopy(hub, model, isOn);
  byId('composer-credits-fast-control').ariaLabel = copy.ariaLabel;
  setText(byId('composer-credits-fast-secondary'), `${copy.multiplierLabel} credits`);
  setText(byId('composer-credits-fast-tip-title'), copy.title);
  setText(byId('composer-credits-fast-tip-cost'), copy.cost);
  setText(byId('composer-credits-fast-tip-note'), copy.note);
}

function syncRoutePriority(hub: Hub): void {
  const managed = hub.isUseQuorvexCreditsEnabled();
  const priority = hub.getQuorvexCreditsRoutePriority();
  const select = byId('quorvex-credit-priority-select', HTMLSelectElement);
  select.value = priority;
  select.disabled = !managed;
  setText(byId('composer-credit-priority-label'), QUORVEX_CREDITS_ROUTE_PRIORITY_LABELS[priority]);
  setShown('composer-credit-priority-control', managed);
  setShown('composer-credit-priority-separator', managed);
}
