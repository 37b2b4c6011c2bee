/** What the login screen shows. */
import type { ProviderId } from '../../core/records.ts';
import { byId, el, fromMarkup, setShown } from '../../ui/dom.ts';
import { getProviderMarkSvg } from '../../ui/provider-marks.ts';
import { type Tone, writeLine } from '../setup-controls.ts';
import { getProviderLabel } from './provider-login.ts';

export function syncAuthScreenUI(provider: ProviderId): void {
  const isCodex = provider === 'codex';
  const maker = isCodex ? 'codex' : 'claude';
  const label = getProviderLabel(provider);
  const picture = byId('auth-provider-header-icon');
  picture.className = `setup-emblem ${maker}`;
  picture.ariaLabel = label;
  picture.replaceChildren(fromMarkup(getProviderMarkSvg(maker)));
  byId('auth-provider-subtitle').textContent =
    `Sign in to ${label} to finish provider setup. If its CLI is missing, we'll send you back to install.`;
  for (const [id, isOffered] of [
    ['btn-auth-provider-codex', isCodex],
    ['btn-auth-provider-claude', !isCodex],
  ] as const) {
    setShown(id, isOffered);
    byId(id).classList.toggle('auth-option-recommended', isOffered);
    byId(id).ariaPressed = String(isOffered);
  }
  // A Codex sign-in is noticed without the user's help.
  setShown('auth-recheck', !isCodex);
  setShown('btn-reinstall-claude', !isCodex);
  setShown('codex-linked-account', false);
  showAuthStatus('');
}

/** `working` is for as long as a sign-in, a terminal or a check is under way. */
export function showAuthStatus(text: string, tone: Tone = 'plain'): void {
  const isBusy = tone === 'working';
  writeLine('auth-recheck-status', text, isBusy ? 'plain' : tone);
  setShown('auth-recheck-spinner', isBusy);
  byId('auth-options').classList.toggle('is-logging-in', isBusy);
}

export function showTestOutput(output: string): void {
  byId('auth-recheck-status').append(
    el('details', {}, el('summary', {}, 'Show test output'), el('pre', { tabIndex: 0 }, output)),
  );
}
