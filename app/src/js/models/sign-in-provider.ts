/** Whose sign-in, and whose status page, a failure concerns. */
import { readTrimmedText } from '../core/outside-values.ts';

export type SignInProvider = 'claude' | 'codex';

export function readSignInProvider(name: unknown): SignInProvider | null {
  const provider = readTrimmedText(name).toLowerCase();
  if (provider === 'codex' || provider === 'openai') return 'codex';
  return provider === 'claude' || provider === 'anthropic' ? 'claude' : null;
}

/** By the catalog's provider of the model, else by its id. Null for a model of our own. */
export function signInProviderOfModel(model: string, catalogProvider: unknown): SignInProvider | null {
  const known = readSignInProvider(catalogProvider);
  if (known) return known;
  const id = model.trim().toLowerCase();
  if (/^gpt-|codex/.test(id)) return 'codex';
  return /claude|opus|sonnet|haiku|fable/.test(id) ? 'claude' : null;
}
