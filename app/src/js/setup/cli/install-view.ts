/** What the install screen shows. */
import type { InstallProgress } from '../../core/bridge.ts';
import type { ProviderId } from '../../core/records.ts';
import { byId, fromMarkup, setShown, setText } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { getProviderMarkSvg } from '../../ui/provider-marks.ts';
import { bringIntoView, setLoading, writeLine } from '../setup-controls.ts';
import { type LoginStatus, renderLinkedAccountText } from './provider-login.ts';

/**
 * A wrong checksum carries no message because showOutcome gives it a panel of its own instead of a
 * line of text.
 */
export type InstallError = { provider: ProviderId } & (
  | { type: 'generic'; message: string }
  | { type: 'checksum' }
);

/**
 * Codes are matched as substrings, so they may sit inside a longer message. They count only for
 * providers other than codex: for codex, a text with CHECKSUM_MISMATCH stays generic and is shown
 * as it came, after "Install failed: ".
 */
export function classifyInstallError(provider: ProviderId, error: string): InstallError {
  const isClaude = provider !== 'codex';
  if (isClaude && error.includes('GIT_BASH_REQUIRED')) {
    const message = 'Install failed: Claude Code setup preparation did not finish. Please retry.';
    return { provider, type: 'generic', message };
  }
  if (isClaude && error.includes('CHECKSUM_MISMATCH')) return { provider, type: 'checksum' };
  return { provider, type: 'generic', message: `Install failed: ${error}` };
}

/**
 * There is no default, so a status added to the type needs a case here, or the function would
 * return undefined. A percent of 41.6 reads "42%", and a missing one "0%".
 */
export function describeInstallProgress(event: InstallProgress): string {
  switch (event.status) {
    case 'downloading':
      return `Downloading... ${Math.round(event.percent ?? 0)}%`;
    case 'retrying':
      return `Network issue, retrying (${event.attempt ?? '?'}/${event.maxAttempts ?? '?'})...`;
    case 'verifying':
      return 'Verifying...';
    case 'validating':
      return 'Validating...';
    case 'complete':
      return 'Installed successfully!';
    case 'error':
      // An empty message also falls back to the default text, which ?? would not do.
      return `Error: ${event.message || 'Download failed'}`;
  }
}

/**
 * An unknown status reads the same as a CLI that is not installed. Only Codex has a wording for
 * being signed in already.
 */
function describeStep(provider: ProviderId, status?: LoginStatus): string {
  if (provider !== 'codex') {
    return status?.installed
      ? 'Claude selected. CLI is installed — continue to sign in.'
      : 'Claude selected. Install Claude Code to continue.';
  }
  if (!status?.installed) return 'Codex selected. Install the Codex CLI to continue.';
  return status.authenticated
    ? 'Codex selected. Already signed in — Next takes you straight in.'
    : 'Codex selected. CLI is installed — continue to sign in.';
}

export function setInstallButtonMode(provider: ProviderId, mode: 'install' | 'installing' | 'next'): void {
  const program = provider === 'codex' ? 'Codex CLI' : 'Claude Code';
  const label = { install: `Install ${program}`, installing: `Installing ${program}`, next: 'Next' }[mode];
  const isLoading = mode === 'installing';
  setLoading('btn-install-claude', isLoading);
  // Null removes the attribute, so that the button is named by its visible text again.
  byId('btn-install-claude').ariaLabel = isLoading ? label : null;
  byId('btn-install-provider-text').textContent = label;
  byId('btn-install-provider-icon').replaceChildren(icon(mode === 'next' ? 'arrow-right' : 'download'));
  byId('setup-install-screen').classList.toggle('is-installing', isLoading);
}

/** The provider, and what its button will do as far as the state of its CLI is known. */
export function syncInstallScreenUI(provider: ProviderId, status?: LoginStatus): void {
  const isCodex = provider === 'codex';
  for (const maker of ['codex', 'claude'] as const) {
    const option = byId(`btn-install-provider-${maker}`);
    // Compares two booleans, so exactly one option is active: with claude selected, isCodex is
    // false, which equals the test for claude (false) and not the one for codex (true).
    const isActive = isCodex === (maker === 'codex');
    option.classList.toggle('active', isActive);
    option.ariaPressed = String(isActive);
    // The :empty selector finds the emblem only until it has its mark, so repeated calls don't
    // append a second one.
    option.querySelector('.setup-emblem:empty')?.append(fromMarkup(getProviderMarkSvg(maker)));
  }
  setText(byId('setup-install-subtitle'), describeStep(provider, status));
  // This ends the installing look, so a caller whose install still runs must set that mode again
  // afterwards, as InstallScreen.show does.
  setInstallButtonMode(provider, status?.installed ? 'next' : 'install');
  setShown('install-linked-account', isCodex && Boolean(status?.installed && status.authenticated));
  renderLinkedAccountText('install-linked-account-text', status?.accountEmail, status?.accountPlan);
}

/** Without a number the bar stays where it was; `unknown` is for a download that tells nothing of its way. */
export function showProgress(text: string, percent?: number | 'unknown'): void {
  const bar = byId('install-progress-bar');
  bar.classList.remove('hidden', 'error');
  setShown('checksum-mismatch', false);
  writeLine('install-progress-text', text);
  // Returning here also leaves an indeterminate bar indeterminate. Zero is a number and does reset
  // the bar.
  if (percent === undefined) return;
  const isKnown = percent !== 'unknown';
  bar.classList.toggle('is-indeterminate', !isKnown);
  // The announced value is rounded and the width is not: 41.6 gives "42" and "41.6%". For an
  // unknown percent both are cleared.
  bar.ariaValueNow = isKnown ? String(Math.round(percent)) : null;
  byId('install-progress-fill').style.width = isKnown ? `${percent}%` : '';
}

/** Shows how the last install ended, on a screen where none runs. */
export function showOutcome(error: InstallError | null): void {
  const message = error?.type === 'generic' ? error.message : '';
  const bar = byId('install-progress-bar');
  // A failed install keeps its bar where it stopped, say at 60%. An indeterminate bar has no such
  // place, so it goes to 0, as it does when there is no message.
  showProgress('', message && !bar.classList.contains('is-indeterminate') ? undefined : 0);
  // Must come after showProgress, which removes both the error and the hidden class and hides the
  // checksum panel.
  bar.classList.toggle('error', Boolean(message));
  setShown('install-progress-bar', Boolean(message));
  writeLine('install-progress-text', message, 'error');
  const isWrongChecksum = error?.type === 'checksum';
  setShown('checksum-mismatch', isWrongChecksum);
  if (isWrongChecksum) bringIntoView(byId('checksum-mismatch'));
}
