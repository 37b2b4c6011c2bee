/** The account key: which deployment it belongs to, whether the edge accepts it, and the marks of its fields. */
import { serviceOrigin } from '../../core/connection-origins.ts';
import type { ElementId } from '../../core/element-ids.ts';
import { addressesOfSite, services } from '../../core/service-settings.ts';
import { byId, findById } from '../../ui/dom.ts';
import { speak } from '../../ui/speak.ts';

const API_KEY_VALIDATION_TIMEOUT_MS = 8000;
/** A key that the edge could not judge is checked again after this time. */
const RECHECK_MS = 30_000;
const TYPING_PAUSE_MS = 500;
const PROD_SITE_URL = services.prod.site;
const PROD_EDGE_URL = addressesOfSite(PROD_SITE_URL).edgeUrl;

/** Any other failure, of a proxy or an edge that is asked too often, says nothing about the key. */
const REFUSALS: readonly number[] = [401, 403];

const VALID_KEY = 'Valid Key';
const INVALID_KEY = 'Invalid Key';
const NO_ANSWER = 'Could not validate key. Check your connection and try again.';

/** Every key field that checks while the user types, with its error line. */
const KEY_FIELDS = [
  ['input-api-key', 'api-key-error'],
  ['input-folder-api-key', 'folder-api-key-error'],
  ['input-project-api-key', 'project-api-key-error'],
] as const;

const MARKS = ['input-validating', 'input-valid', 'input-invalid'] as const;
type Mark = (typeof MARKS)[number];

interface KeyCheck {
  valid: boolean;
  empty?: true;
  /** The edge gave no answer, or one that doesn't judge the key. */
  uncertain?: true;
  error?: string;
}

export interface FieldOptions {
  /** A well-formed key passes while the edge can't be reached. */
  allowUncertain?: boolean;
}

let edgeUrl = PROD_EDGE_URL;
/** The keys that the edge has refused. Any other counts as valid. */
const refusedKeys = new Set<string>();
/** For the key on screen, while the edge can't judge it. */
let recheckTimer: ReturnType<typeof setTimeout> | undefined;
let onValidationChangeCallback: ((valid: boolean) => void) | null = null;
/** One timer serves all fields: typing in one takes the check of another back. */
let validationTimeout: ReturnType<typeof setTimeout> | undefined;

/** For keys that name no deployment. */
export function setEdgeUrl(url: string): void {
  edgeUrl = url;
}

export function isKeyRefused(key: string): boolean {
  return refusedKeys.has(key.trim());
}

/** Keeps one listener. */
export function onValidationChange(callback: (valid: boolean) => void): void {
  onValidationChangeCallback = callback;
}

/** What an answer of the edge says about a key. */
function setValidationState(key: string, { valid, uncertain }: KeyCheck): void {
  if (uncertain || valid !== isKeyRefused(key)) return;
  if (valid) refusedKeys.delete(key.trim());
  else refusedKeys.add(key.trim());
  onValidationChangeCallback?.(valid);
}

/** The origin of the deployment that the key names; empty for any other key. */
function originOfKey(key: string): string {
  const trimmed = key.trim();
  // The test prefix extends the production one.
  if (trimmed.startsWith(services.test.keyPrefix)) return serviceOrigin('test');
  return trimmed.startsWith(services.prod.keyPrefix) ? serviceOrigin('prod') : '';
}

const withoutSlash = (url: string | null | undefined): string => url?.trim().replace(/\/$/, '') ?? '';

export function resolveSiteUrlForApiKey(key: string, fallback?: string | null): string {
  return originOfKey(key) || withoutSlash(fallback) || PROD_SITE_URL;
}

export function resolveEdgeUrlForApiKey(key: string, fallback: string | null = edgeUrl): string {
  const origin = originOfKey(key);
  return origin ? addressesOfSite(origin).edgeUrl : withoutSlash(fallback) || edgeUrl || PROD_EDGE_URL;
}

/** Asks the edge; never rejects. */
export async function validateApiKey(key: string): Promise<KeyCheck> {
  if (!key.trim()) return { valid: true, empty: true };
  try {
    const response = await fetch(`${resolveEdgeUrlForApiKey(key)}/settings`, {
      // No header takes words in Cyrillic or Chinese: unasked, the edge would not refuse them.
      headers: { Authorization: `Bearer ${encodeURI(key)}` },
      signal: AbortSignal.timeout(API_KEY_VALIDATION_TIMEOUT_MS),
    });
    const { ok, status } = response;
    const isRefused = REFUSALS.includes(status);
    console.log('[API Key Validation]', status, isRefused ? 'refused' : ok ? 'accepted' : 'not judged');
    if (isRefused) return { valid: false, error: INVALID_KEY };
    return ok ? { valid: true } : { valid: true, uncertain: true };
  } catch {
    console.log('[API Key Validation] no answer');
    return { valid: true, uncertain: true };
  }
}

/** Until the edge judges the key it counts as valid: the application stays usable offline. */
export async function validateApiKeyAtStartup(key: string): Promise<boolean> {
  clearTimeout(recheckTimer);
  const check = await validateApiKey(key);
  if (check.empty) return false;
  setValidationState(key, check);
  if (check.uncertain) {
    clearTimeout(recheckTimer);
    recheckTimer = setTimeout(() => void validateApiKeyAtStartup(key), RECHECK_MS);
  }
  return check.valid;
}

function isWellFormed(key: string): boolean {
  const { keyPrefix } = [services.test, services.prod].find((known) => key.startsWith(known.keyPrefix)) ?? {};
  return keyPrefix !== undefined && /^[\w-]{8,}$/.test(key.slice(keyPrefix.length));
}

/** What the field shows after a check; no error is a pass. */
function errorOf(check: KeyCheck, key: string, { allowUncertain = false }: FieldOptions): string {
  if (!check.valid) return check.error ?? INVALID_KEY;
  return check.uncertain && !(allowUncertain && isWellFormed(key)) ? NO_ANSWER : '';
}

function mark(field: HTMLInputElement, wanted: Mark | null, errorElId: ElementId, error = ''): void {
  for (const name of MARKS) field.classList.toggle(name, name === wanted);
  field.ariaInvalid = wanted === 'input-invalid' ? 'true' : null;
  const line = findById(errorElId);
  line?.replaceChildren(error);
  line?.classList.toggle('hidden', !error);
}

/** Checks a field soon after the last keystroke. */
export function validateApiKeyInput(
  field: HTMLInputElement,
  errorElId: ElementId,
  options: FieldOptions = {},
): void {
  const key = field.value.trim();
  clearTimeout(validationTimeout);
  mark(field, key ? 'input-validating' : null, errorElId);
  if (!key) return;
  validationTimeout = setTimeout(() => void checkField(field, errorElId, options), TYPING_PAUSE_MS);
}

async function checkField(
  field: HTMLInputElement,
  errorElId: ElementId,
  options: FieldOptions,
): Promise<void> {
  const key = field.value.trim();
  const check = await validateApiKey(key);
  setValidationState(key, check);
  // The field's newer check marks it, and one that was left needs no mark.
  if (field.value.trim() !== key || !field.classList.contains('input-validating')) return;
  const error = errorOf(check, key, options);
  mark(field, error ? 'input-invalid' : 'input-valid', errorElId, error);
  // Others see the field turn green.
  if (!error && !check.uncertain) speak(VALID_KEY);
}

/** The key that a field saves, without waiting for its check. Null when the edge has refused it. */
export function readKeyToSave(inputId: ElementId): string | null {
  const field = byId(inputId, HTMLInputElement);
  const key = field.value.trim();
  if (!field.classList.contains('input-invalid') || !isKeyRefused(key)) return key;
  field.focus();
  return null;
}

/** For a field that is left, whether or not its key was saved. */
export function clearApiKeyValidation(inputId: ElementId, errorElId: ElementId): void {
  const field = findById(inputId, HTMLInputElement);
  if (field) mark(field, null, errorElId);
}

export function setupApiKeyValidation(): void {
  for (const [inputId, errorElId] of KEY_FIELDS) {
    const field = findById(inputId, HTMLInputElement);
    field?.addEventListener('input', () => validateApiKeyInput(field, errorElId));
  }
}
