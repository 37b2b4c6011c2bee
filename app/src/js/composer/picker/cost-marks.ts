/** What a choice costs, in up to four dollar signs, and the pills and notes beside them. */
import type { Hub } from '../../core/hub.ts';
import { escapeHtml, markup, type SafeMarkup } from '../../core/markup.ts';
import type { ProviderId, ReasoningLevel, RoutePriority } from '../../core/records.ts';
import * as catalog from '../../models/model-catalog.ts';
import { getComposerModelProviderLabel } from './menu-data.ts';

const PIPS = 4;
const NOTHING = markup``;

/** The one model that has free levels. */
const LUNA = 'gpt-6-luna';

/**
 * There are only four pips, so the three highest levels share the full count and differ only in
 * the class and title built from the level. The satisfies clause turns a level without an entry
 * into a compile error.
 */
const REASONING_TIERS = {
  low: 1,
  medium: 2,
  high: 3,
  xhigh: 4,
  max: 4,
  ultra: 4,
} as const satisfies Record<ReasoningLevel, number>;

const PRIORITY_TIERS = { economy: 1, priority: 4 } as const satisfies Record<RoutePriority, number>;

interface Pips {
  kind: 'model' | 'reasoning' | 'route-priority';
  /**
   * Becomes the end of a class name, as in model-cost-2 or reasoning-cost-high: the pip count for
   * a model, the level or priority itself for the other kinds.
   */
  variant: string | number;
  filled: number;
  title: string;
  class?: string;
}

function pips({ kind, variant, filled, title, class: extra }: Pips): SafeMarkup {
  const run = (look: string, count: number, attributes = NOTHING) =>
    count > 0
      ? markup`<span class="${escapeHtml(`${kind}-cost-${look}`)}"${attributes}>${escapeHtml('$'.repeat(count))}</span>`
      : NOTHING;
  // With filled at 3, one muted sign follows three filled ones. With filled at 4 or more the count
  // here is zero or less and run returns nothing, which also keeps repeat() from throwing on a
  // negative count. Only the muted signs are hidden from assistive technology, so that the text
  // there holds just the real cost.
  const muted = run('muted', PIPS - filled, markup` aria-hidden="true"`);
  const classes = [extra, 'composer-dropdown-item-cost', `${kind}-cost-${variant}`].filter(Boolean).join(' ');
  return markup`<span class="${escapeHtml(classes)}" title="${escapeHtml(title)}">${run('filled', filled)}${muted}</span>`;
}

function pill({ kind, label }: { kind: string; label: string }, title?: string): SafeMarkup {
  const hint = title ? markup` title="${escapeHtml(title)}"` : NOTHING;
  return markup`<span class="composer-dropdown-item-pill composer-dropdown-item-pill-${escapeHtml(kind)}" aria-hidden="true"${hint}>${escapeHtml(label)}</span>`;
}

const creditsPips = (label: string, filled: number): Pips => ({
  kind: 'model',
  variant: filled,
  filled,
  title: `${label} estimated Quorvex Credits cost`,
});

const isManagedLunaSelected = (hub: Hub): boolean =>
  hub.isUseQuorvexCreditsEnabled() && catalog.normalizeSelectedModel(hub.selectedModel) === LUNA;

const isManagedFastModeOnForSelectedModel = (hub: Hub): boolean =>
  hub.shouldUseQuorvexCreditsFastModeForModel(hub.selectedModel ?? '');

/**
 * Priority routing counts for Luna whichever model is selected, while fast mode counts only when
 * Luna is itself the selected model and credits are in use.
 */
function isLunaPaid(hub: Hub): boolean {
  if (hub.getQuorvexCreditsRoutePriority() === 'priority') return true;
  return isManagedLunaSelected(hub) && isManagedFastModeOnForSelectedModel(hub);
}

/** The own subscription's models carry no marks. */
export function getComposerDropdownModelMetaHtml(hub: Hub, model: string): SafeMarkup {
  return hub.isUseQuorvexCreditsEnabled() ? getQuorvexCreditsModelCostMetaHtml(hub, model) : NOTHING;
}

function getQuorvexCreditsModelCostMetaHtml(hub: Hub, modelValue: string): SafeMarkup {
  const model = catalog.normalizeSelectedModel(modelValue);
  const label = catalog.getModelConfig(model)?.label ?? model;
  // This comes before the table lookups, so a paid Luna shows one filled and three muted signs and
  // no pill, whatever the tables hold for it.
  if (model === LUNA && isLunaPaid(hub)) return pips(creditsPips(label, 1));

  const meta = catalog.QUORVEX_CREDITS_MODEL_MENU_META[model];
  // The catalog's own pill wins. Without one, a featured model gets no pill at all, and only the
  // remaining models ask the hub for a badge.
  const badge = meta?.pill ?? (meta?.featured ? null : hub.getQuorvexCreditsModelBadgeMeta(model));
  const tier = catalog.QUORVEX_CREDITS_MODEL_COST_TIERS[model];
  return markup`${badge ? pill(badge) : NOTHING}${tier ? pips(creditsPips(label, tier)) : NOTHING}`;
}

export function getQuorvexCreditsProviderCostMetaHtml(hub: Hub, provider: ProviderId): SafeMarkup {
  if (!hub.isUseQuorvexCreditsEnabled()) return NOTHING;
  const tier = catalog.QUORVEX_CREDITS_PROVIDER_COST_TIERS[provider];
  return pips({
    ...creditsPips(getComposerModelProviderLabel(provider), tier),
    class: 'composer-dropdown-provider-cost',
  });
}

export function isComposerReasoningLevelFree(hub: Hub, level: string): boolean {
  // The answer depends on the selected model and not on the level alone: medium is free while Luna
  // is selected and unpaid, and costs credits as soon as priority routing or fast mode is on.
  return (level === 'low' || level === 'medium') && isManagedLunaSelected(hub) && !isLunaPaid(hub);
}

export function getReasoningCostMetaHtml(hub: Hub, value: string): SafeMarkup {
  const level = catalog.normalizeReasoningLevel(value);
  if (!level) return NOTHING;
  // Free levels leave before the tier lookup, which knows nothing of the model. Medium on an
  // unpaid Luna gives the Free pill; on any other selection it gives two filled and two muted
  // signs.
  if (isComposerReasoningLevelFree(hub, level)) {
    return pill({ kind: 'free', label: 'Free' }, 'No Quorvex Credits used');
  }
  const title = `${catalog.REASONING_LEVEL_LABELS[level]} relative cost`;
  return pips({ kind: 'reasoning', variant: level, filled: REASONING_TIERS[level], title });
}

export function getQuorvexCreditPriorityCostMetaHtml(value: string): SafeMarkup {
  const priority = catalog.normalizeQuorvexCreditsRoutePriority(value);
  const title = `${catalog.QUORVEX_CREDITS_ROUTE_PRIORITY_LABELS[priority]} relative credit cost`;
  return pips({ kind: 'route-priority', variant: priority, filled: PRIORITY_TIERS[priority], title });
}

export function getComposerReasoningNote(hub: Hub): string {
  if (!isManagedLunaSelected(hub)) return '';
  // Fast mode is tested first because isLunaPaid is true for it as well. Past this branch, a paid
  // Luna can only mean priority routing.
  if (isManagedFastModeOnForSelectedModel(hub)) {
    return 'Fast mode uses Quorvex Credits at every reasoning level, including Medium.';
  }
  return isLunaPaid(hub)
    ? 'Priority mode uses Quorvex Credits at every reasoning level.'
    : 'Low and Medium are free. Going above Medium uses Quorvex Credits.';
}
