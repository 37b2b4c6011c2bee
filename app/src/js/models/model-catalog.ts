/**
 * Which models exist, who provides them and what each can do. Constants and pure functions only; ids are wire values
 * and stand in stored chats, so they never change.
 */
import type { ModelCatalogEntry } from '../core/contracts/composer.ts';
import type { ProviderId, ReasoningLevel, RoutePriority } from '../core/records.ts';

export const MODEL_CATALOG: readonly ModelCatalogEntry[] = Object.freeze([
  { value: 'claude-opus-5-5[1m]', label: 'Claude Opus 5.5', provider: 'claude', supportsFastMode: false },
  { value: 'claude-fable-5-1[1m]', label: 'Claude Fable 5.1', provider: 'claude', supportsFastMode: false },
  { value: 'claude-sonnet-5-5', label: 'Claude Sonnet 5.5', provider: 'claude', supportsFastMode: false },
  { value: 'gpt-6-astra', label: 'GPT 6 Astra', provider: 'codex', supportsFastMode: true },
  { value: 'gpt-6.1-sol', label: 'GPT 6.1 Sol', provider: 'codex', supportsFastMode: true },
  { value: 'gpt-6-luna', label: 'GPT 6 Luna', provider: 'codex', supportsFastMode: true },
  { value: 'gpt-5.6-terra', label: 'GPT 5.6 Terra', provider: 'codex', supportsFastMode: true },
  { value: 'gpt-5.5', label: 'GPT 5.5', provider: 'codex', supportsFastMode: true },
  { value: 'quorvex-glint', label: 'Quorvex Glint', provider: 'quorvex', supportsFastMode: false },
  { value: 'gpt-5.4', label: 'GPT 5.4', provider: 'codex', supportsFastMode: true },
  { value: 'gpt-5.4-mini', label: 'GPT 5.4 mini', provider: 'codex', supportsFastMode: false },
  { value: 'gpt-5.3-codex', label: 'GPT 5.3 Codex', provider: 'codex', supportsFastMode: true },
  { value: 'gpt-5.2-codex', label: 'GPT 5.2 Codex', provider: 'codex', supportsFastMode: false },
  { value: 'gpt-5.3-codex-spark', label: 'GPT 5.3 Spark', provider: 'codex', supportsFastMode: false },
]);

const DEFAULT_MODEL = 'claude-opus-5-5[1m]';

export const DEFAULT_MODEL_BY_PROVIDER: Readonly<Record<ProviderId, string>> = Object.freeze({
  claude: DEFAULT_MODEL,
  codex: 'gpt-6.1-sol',
  quorvex: 'quorvex-glint',
});

/** Provider tabs of the model picker. */
export const COMPOSER_MODEL_PROVIDER_ORDER: readonly ProviderId[] = Object.freeze([
  'quorvex',
  'claude',
  'codex',
]);

/** Left out of the own subscription's lists; a saved selection of one still runs. */
export const QUORVEX_ACTIONS_HIDDEN_MODEL_VALUES: ReadonlySet<string> = new Set([
  'gpt-6-luna',
  'gpt-5.5',
  'gpt-5.4',
  'gpt-5.4-mini',
  'gpt-5.3-codex',
  'gpt-5.2-codex',
  'gpt-5.3-codex-spark',
]);

// ---- the managed route

export const QUORVEX_CREDITS_MODEL_VALUES: ReadonlySet<string> = new Set([
  'claude-opus-5-5[1m]',
  'gpt-6-astra',
  'gpt-6.1-sol',
  'gpt-6-luna',
  'gpt-5.6-terra',
]);
/** The managed route runs it, its picker doesn't list it. */
export const QUORVEX_CREDITS_HIDDEN_MODEL_VALUES: ReadonlySet<string> = new Set(['gpt-5.6-terra']);
export const QUORVEX_CREDITS_DEFAULT_MODEL = 'gpt-6.1-sol';
/** Former defaults: a selection or chat on one of them moves to today's. */
export const QUORVEX_CREDITS_LEGACY_DEFAULT_MODELS: ReadonlySet<string> = new Set([
  'quorvex-glint',
  'gpt-5.5',
]);
export const RECOMMENDED_QUORVEX_CREDITS_MODEL_VALUES: ReadonlySet<string> = new Set(['gpt-6.1-sol']);
export const LOW_QUALITY_QUORVEX_CREDITS_MODEL_VALUES: ReadonlySet<string> = new Set(['quorvex-glint']);
export const PICKER_RECOMMENDED_MODEL_VALUES: ReadonlySet<string> = new Set(['claude-opus-5-5[1m]']);
export const QUORVEX_CREDITS_FAST_MODE_MODEL_VALUES: ReadonlySet<string> = new Set([
  'gpt-6-astra',
  'gpt-6.1-sol',
]);
export const QUORVEX_CREDITS_FAST_MODE_COST_MULTIPLIER = 2.5;
export const QUORVEX_CREDITS_FAST_MODE_SERVICE_TIER = 'priority';

/** Filled cost marks out of four. */
export const QUORVEX_CREDITS_MODEL_COST_TIERS: Readonly<Record<string, number>> = Object.freeze({
  'claude-opus-5-5[1m]': 2,
  'gpt-6-astra': 3,
  'gpt-6.1-sol': 1,
  'gpt-5.6-terra': 1,
  'quorvex-glint': 1,
});
export const QUORVEX_CREDITS_PROVIDER_COST_TIERS: Readonly<Record<ProviderId, number>> = Object.freeze({
  claude: 4,
  codex: 2,
  quorvex: 1,
});

export interface ModelMenuMeta {
  featured?: boolean;
  pill?: { kind: 'new' | 'free'; label: string };
  description: string;
}

export const QUORVEX_CREDITS_MODEL_MENU_META: Readonly<Record<string, ModelMenuMeta>> = Object.freeze({
  'gpt-6-astra': { featured: true, description: 'Most capable OpenAI model' },
  'gpt-6.1-sol': {
    pill: { kind: 'new', label: 'New' },
    description: 'Close to Astra on coding at a much lower cost · the default for most work',
  },
  'gpt-6-luna': {
    pill: { kind: 'free', label: 'Free' },
    description: 'Low and Medium are free on Standard — High, Extra High, Priority and Fast use credits',
  },
  'gpt-5.6-terra': { description: 'Fast and cheap — great for smaller tasks' },
  'claude-opus-5-5[1m]': {
    description: 'Anthropic’s newest and most capable model · best for hard, multi-step builds',
  },
  'claude-sonnet-5-5': { description: 'Newest Sonnet · near Opus quality, faster and cheaper' },
  'quorvex-glint': { description: 'Lightweight starter model' },
});

export const QUORVEX_CREDITS_ROUTE_PRIORITY_LABELS: Readonly<Record<RoutePriority, string>> = Object.freeze({
  economy: 'Standard',
  priority: 'Priority',
});

// ---- ChatGPT plans without the larger models

export const CODEX_FREE_DEFAULT_MODEL = 'gpt-5.6-terra';
export const CODEX_FREE_ALLOWED_MODELS: ReadonlySet<string> = new Set([
  'gpt-5.6-terra',
  'gpt-5.4-mini',
  'gpt-5.2-codex',
]);
export const CODEX_FREE_HIDDEN_MODELS_NOTE =
  'Some Codex models are hidden on ChatGPT Free. GPT 5.6 Terra and Max are available; Astra, GPT 6.1 Sol, GPT 6 Luna, and Ultra require a paid ChatGPT plan with model access.';

/** Leaves the choice of the playtest subagent to the application. */
export const DEFAULT_CODEX_PLAYTEST_SUBAGENT_MODEL = 'auto';
export const DEFAULT_CODEX_PLAYTEST_EXECUTION_MODEL = 'gpt-5.6-terra';

// ---- reasoning levels

export const REASONING_LEVELS: readonly ReasoningLevel[] = Object.freeze([
  'low',
  'medium',
  'high',
  'xhigh',
  'max',
  'ultra',
]);
export const REASONING_LEVEL_LABELS: Readonly<Record<ReasoningLevel, string>> = Object.freeze({
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra High',
  max: 'Max',
  ultra: 'Ultra',
});
export const QUORVEX_CREDITS_REASONING_LADDER: readonly ReasoningLevel[] = Object.freeze([
  'low',
  'medium',
  'high',
  'xhigh',
]);

/** Saved texts of every version so far, those of older ones first. What stands nowhere here becomes the default model. */
const ACCEPTED_NAMES: Readonly<Record<string, readonly string[]>> = {
  'claude-fable-5-1[1m]': [
    ...['fable', 'fable[1m]', 'claude-fable-5', 'claude-fable-5[1m]'],
    ...['fable-5.1', 'fable-5-1', 'claude-fable-5-1', 'claude-fable-5.1'],
    ...['fable-5.1[1m]', 'fable-5-1[1m]', 'claude-fable-5-1[1m]', 'claude-fable-5.1[1m]'],
  ],
  'claude-sonnet-5-5': [
    ...['claude-sonnet-5-5', 'claude-sonnet-5.5', 'sonnet-5.5', 'sonnet-5-5'],
    ...['claude-sonnet-5-5[1m]', 'claude-sonnet-5.5[1m]'],
  ],
  'gpt-6.1-sol': ['gpt-5.6-sol', 'gpt-5.6', 'gpt-6-sol', 'gpt-6.1-sol'],
  'gpt-6-luna': ['gpt-5.6-luna', 'gpt-6-luna'],
  'gpt-6-astra': ['gpt-6-astra'],
  'gpt-5.6-terra': ['gpt-5.6-terra'],
  'gpt-5.5': ['gpt-5.5'],
  'gpt-5.4': ['gpt-5.4'],
  'gpt-5.4-mini': ['gpt-5.4-mini'],
  'gpt-5.3-codex': ['gpt-5.3-codex'],
  'gpt-5.2-codex': ['gpt-5.2-codex'],
  'gpt-5.3-codex-spark': ['gpt-5.3-codex-spark'],
  'quorvex-glint': [
    ...['quorvex-glint', 'gemini-3-flash', 'google/gemini-3-flash-preview'],
    ...['gemini-3-flash-openai', 'gemini-flash', 'gemini'],
  ],
};

/** Every older Opus and Sonnet name, the standard-context forms included, stands for the default model. */
const DEFAULT_MODEL_NAMES = [
  ...['sonnet', 'claude-sonnet-4.6', 'claude-sonnet-4-6', 'claude-sonnet-5'],
  ...['claude-opus-4.6', 'claude-opus-4-6', 'claude-opus-4.6[1m]', 'claude-opus-4-6[1m]'],
  ...['claude-opus-4.7', 'claude-opus-4-7', 'claude-opus-4.7[1m]', 'claude-opus-4-7[1m]'],
  ...['claude-opus-4.8', 'claude-opus-4-8', 'claude-opus-4.8[1m]', 'claude-opus-4-8[1m]'],
  ...['opus', 'opus[1m]', 'claude-opus-5', 'claude-opus-5[1m]'],
  ...['opus-5-5', 'opus-5.5', 'claude-opus-5.5', 'claude-opus-5-5', 'opus-5-5[1m]', 'opus-5.5[1m]'],
  ...['claude-opus-5.5[1m]', 'claude-opus-5-5[1m]'],
];

const MODEL_BY_NAME: ReadonlyMap<string, string> = new Map([
  ...DEFAULT_MODEL_NAMES.map((name) => [name, DEFAULT_MODEL] as const),
  ...Object.entries(ACCEPTED_NAMES).flatMap(([model, names]) => names.map((name) => [name, model] as const)),
]);

const ENTRY_BY_VALUE: ReadonlyMap<string, ModelCatalogEntry> = new Map(
  MODEL_CATALOG.map((entry) => [entry.value, entry]),
);

function plain(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : '';
}

/** The catalog model that a saved text names; null for a text that no version ever saved. */
export function findSavedModel(model: unknown): string | null {
  return MODEL_BY_NAME.get(plain(model)) ?? null;
}

/** Under which earlier versions may have kept what the user chose for the model, the latest first. */
export function formerNamesOf(model: string): string[] {
  const names = [...MODEL_BY_NAME].filter(([name, value]) => value === model && name !== model);
  return names.map(([name]) => name).reverse();
}

export function normalizeSelectedModel(model: unknown): string {
  return findSavedModel(model) ?? DEFAULT_MODEL;
}

export function normalizeModelProvider(provider: unknown): ProviderId {
  switch (plain(provider)) {
    case 'quorvex':
    case 'google':
    case 'gemini':
      return 'quorvex';
    case 'codex':
    case 'openai':
      return 'codex';
    default:
      return 'claude';
  }
}

export function normalizeReasoningLevel(level: unknown): ReasoningLevel | '' {
  const wanted = plain(level);
  return REASONING_LEVELS.find((known) => known === wanted) ?? '';
}

export function getModelConfig(model: unknown): ModelCatalogEntry | null {
  return ENTRY_BY_VALUE.get(normalizeSelectedModel(model)) ?? null;
}

export function getProviderForModel(model: unknown): ProviderId | null {
  return getModelConfig(model)?.provider ?? null;
}

export function getProviderDisplayName(provider: unknown): string {
  const names: Record<ProviderId, string> = { claude: 'Claude Code', codex: 'Codex', quorvex: 'Quorvex' };
  return names[normalizeModelProvider(provider)];
}

export function getModelsForProvider(provider: unknown): ModelCatalogEntry[] {
  const wanted = normalizeModelProvider(provider);
  return MODEL_CATALOG.filter((entry) => entry.provider === wanted);
}

export function getDefaultModelForProvider(provider: unknown, isCodexFreeAccount = false): string {
  const wanted = normalizeModelProvider(provider);
  return wanted === 'codex' && isCodexFreeAccount
    ? CODEX_FREE_DEFAULT_MODEL
    : DEFAULT_MODEL_BY_PROVIDER[wanted];
}

export function isPickerRecommendedModel(model: unknown): boolean {
  return PICKER_RECOMMENDED_MODEL_VALUES.has(normalizeSelectedModel(model));
}

/** All but the lighter tiers. */
export function supportsXHighReasoningForModel(model: unknown): boolean {
  const value = normalizeSelectedModel(model);
  return getProviderForModel(value) !== 'quorvex' && value !== 'gpt-5.3-codex-spark';
}

export function getSupportedReasoningLevelsForModel(
  model: unknown,
  useQuorvexCredits = false,
  isCodexFreeAccount = false,
): ReasoningLevel[] {
  if (useQuorvexCredits) return [...QUORVEX_CREDITS_REASONING_LADDER];
  switch (normalizeSelectedModel(model)) {
    case 'quorvex-glint':
      return ['low', 'high'];
    case 'gpt-6-astra':
    case 'gpt-6.1-sol':
    case 'gpt-5.6-terra':
      return REASONING_LEVELS.filter((level) => level !== 'ultra' || !isCodexFreeAccount);
    case 'gpt-6-luna':
      return REASONING_LEVELS.filter((level) => level !== 'ultra');
    default:
      return supportsXHighReasoningForModel(model)
        ? ['low', 'medium', 'high', 'xhigh']
        : ['low', 'medium', 'high'];
  }
}

export function normalizeReasoningLevelForModel(
  model: unknown,
  level: unknown,
  useQuorvexCredits = false,
  isCodexFreeAccount = false,
): ReasoningLevel | '' {
  const wanted = normalizeReasoningLevel(level);
  const ladder = getSupportedReasoningLevelsForModel(model, useQuorvexCredits, isCodexFreeAccount);
  return wanted && ladder.includes(wanted) ? wanted : '';
}

export function getDefaultReasoningLevelForModel(
  model: unknown,
  useQuorvexCredits = false,
  fallbackProvider = '',
): ReasoningLevel {
  const value = normalizeSelectedModel(model);
  if (useQuorvexCredits) return value === 'gpt-6-luna' ? 'medium' : 'low';
  if (value === 'gpt-6-astra' || value === 'gpt-6-luna' || value === 'gpt-5.6-terra') return 'medium';
  return (getProviderForModel(value) ?? normalizeModelProvider(fallbackProvider)) === 'codex'
    ? 'low'
    : 'high';
}

/** The level that today's managed default takes over from a former one. Glint's levels meant something else. */
export function getMigratedQuorvexCreditsReasoningLevel(
  sourceModel: unknown,
  level: unknown,
): ReasoningLevel {
  const wanted = normalizeReasoningLevel(level);
  const carriesOver = normalizeSelectedModel(sourceModel) === 'gpt-5.5';
  return carriesOver && wanted && QUORVEX_CREDITS_REASONING_LADDER.includes(wanted) ? wanted : 'low';
}

export function supportsFastModeForModel(model: unknown, useQuorvexCredits = false): boolean {
  const entry = getModelConfig(model);
  return !useQuorvexCredits && entry !== null && entry.provider !== 'claude' && entry.supportsFastMode;
}

export function supportsQuorvexCreditsFastModeForModel(model: unknown): boolean {
  const entry = getModelConfig(model);
  if (!entry?.supportsFastMode || entry.provider !== 'codex') return false;
  return (
    QUORVEX_CREDITS_MODEL_VALUES.has(entry.value) && QUORVEX_CREDITS_FAST_MODE_MODEL_VALUES.has(entry.value)
  );
}

export function normalizeQuorvexCreditsRoutePriority(value: unknown): RoutePriority {
  return plain(value) === 'priority' ? 'priority' : 'economy';
}

export function normalizeCodexAccountPlanRaw(raw: unknown): string {
  return plain(raw);
}

export function isAutomaticPreference(preference: unknown): boolean {
  return ['', 'auto', 'default'].includes(plain(preference));
}

/** The playtest subagent's model as it goes to the helper. */
export function resolveCodexPlaytestExecutionModel(preference: unknown): string {
  return isAutomaticPreference(preference) ? DEFAULT_CODEX_PLAYTEST_EXECUTION_MODEL : plain(preference);
}
