/** The splash and the form with the key field. Both show the same browser sign-in. */
import { openExternalUrl } from '../../core/community-links.ts';
import type { Hub } from '../../core/hub.ts';
import { services } from '../../core/service-settings.ts';
import { siteUrlFromConfig } from '../../core/urls.ts';
import { byId } from '../../ui/dom.ts';
import { isComposing } from '../../ui/keys.ts';
import { getHelperHttpBase } from '../helper-setup.ts';
import { onClick, setLoading, type Tone, writeLine } from '../setup-controls.ts';
import type { SetupSteps } from '../setup-steps.ts';
import { clearApiKeyValidation, validateApiKeyInput } from './api-validation.ts';
import { BrowserLogin, type LoginPhase } from './browser-login.ts';

/**
 * Both screens are written together, so a change from the splash to the form shows the same state
 * of the sign-in.
 */
const LOGIN_BUTTONS = ['btn-splash-login', 'btn-login-quorvex-setup'] as const;
const STATUS_LINES = ['splash-status', 'setup-login-status'] as const;

/** Without a label the buttons keep theirs. */
function describe(login: LoginPhase): { label?: string; status: string; tone?: Tone } {
  // Each phase returns from its own case. With no return after the switch, a strict type check
  // rejects a phase that is added without one.
  switch (login.phase) {
    case 'idle':
      return { label: 'Login with Quorvex', status: '' };
    case 'opening':
      return { status: 'Opening browser login...' };
    case 'waiting':
      return {
        label: 'Open browser again',
        status: 'Waiting for the browser to connect your account...',
        tone: 'working',
      };
    case 'paused':
      return {
        label: 'Open browser again',
        status: 'We could not confirm the sign-in. Open the browser again or paste an API key below.',
        tone: 'error',
      };
    case 'failed':
      return { label: 'Try browser login again', status: login.error, tone: 'error' };
    case 'connected':
      return { status: 'Quorvex account connected.', tone: 'ok' };
  }
}

/**
 * Brings an account key in by two ways, the browser and the key field. Both end in
 * applySetupApiKey, which hands the key to the hub, ends the sign-in and passes on to the next
 * setup step.
 */
export class SignInScreens {
  private readonly keyField = byId('input-setup-api-key', HTMLInputElement);
  /**
   * The callbacks read the hub when they are called, not here: a field can be initialised before
   * the constructor's parameters are assigned.
   */
  private readonly login = new BrowserLogin({
    siteUrl: () => siteUrlFromConfig(this.hub.config),
    helperBase: () => getHelperHttpBase(this.hub.wsUrl),
    onPhase: (login) => this.showLogin(login),
  });

  constructor(
    private readonly hub: Hub,
    private readonly steps: SetupSteps,
  ) {
    for (const id of LOGIN_BUTTONS) onClick(id, () => this.login.startQuorvexLoginSetup());
    onClick('btn-splash-use-key', () => this.showApiKeySetup());
    const dashboard = byId('link-setup-dashboard', HTMLAnchorElement);
    dashboard.href = `${services.prod.site}/dashboard`;
    onClick('link-setup-dashboard', () => openExternalUrl(dashboard.href));
    this.bindKeyField();
  }

  /**
   * Stopping reports no phase, so the splash button and line are reset by hand. The pending
   * sign-in is kept, and the next click opens the same page.
   */
  showLoginSplash(): void {
    this.login.stopQuorvexLoginPolling();
    this.steps.stage.show('setup-splash-screen');
    setLoading('btn-splash-login', false);
    writeLine('splash-status', '');
  }

  saveSetupApiKey(): void {
    void this.applySetupApiKey(this.keyField.value.trim());
  }

  private showApiKeySetup(): void {
    this.steps.stage.show('apikey-setup-screen');
    // Resumes a pending sign-in for the full time, or reports idle, which resets the labels and
    // lines on both screens.
    this.login.startQuorvexLoginPolling();
    // Stays last, because showing a new screen moves the focus to the screen itself.
    this.keyField.focus();
  }

  private bindKeyField(): void {
    const { keyField } = this;
    const proceed = byId('btn-save-setup-api-key', HTMLButtonElement);
    keyField.placeholder = `${services.prod.keyPrefix}...`;
    // A check ends long after the keystroke and shows its result as a class on the field. Watching
    // the class keeps the button in step with marks from any source, including their removal.
    new MutationObserver(() => {
      proceed.disabled = !keyField.classList.contains('input-valid');
    }).observe(keyField, { attributeFilter: ['class'] });
    // While the edge can't be reached, a known prefix followed by eight or more letters, digits,
    // underscores or hyphens still enables the button.
    keyField.addEventListener('input', () =>
      validateApiKeyInput(keyField, 'setup-api-key-error', { allowUncertain: true }),
    );
    keyField.addEventListener('keydown', (event) => {
      // Enter may be confirming a word in an input method, and it must not save what the disabled
      // button would hold back.
      if (event.key !== 'Enter' || isComposing(event) || proceed.disabled) return;
      event.preventDefault();
      this.saveSetupApiKey();
    });
  }

  private showLogin(login: LoginPhase): void {
    const { label, status, tone } = describe(login);
    for (const id of LOGIN_BUTTONS) {
      setLoading(id, login.phase === 'opening');
      if (label) byId(id).querySelector('.btn-text')?.replaceChildren(label);
    }
    for (const id of STATUS_LINES) writeLine(id, status, tone);
    // Comes after the lines are written, as applying the key leads away from this screen.
    if (login.phase === 'connected') void this.applySetupApiKey(login.key);
  }

  private async applySetupApiKey(key: string): Promise<void> {
    if (!key) return;
    const { hub } = this;
    hub.setAccountKey(key);
    // Setting the value from code fires no input event, so this field starts no check of its own.
    byId('input-api-key', HTMLInputElement).value = key;
    hub.chatSync.handleApiKeyChange();
    hub.skillsManager.handleApiKeyChange();
    // The socket opened behind the splash, when there was no key to tell.
    hub.settings.syncActiveApiKeyToServerBridge();
    await this.continueAfterApiKeySetup();
  }

  private async continueAfterApiKeySetup(): Promise<void> {
    // After a pasted key this keeps a late answer from the browser from replacing it. A key from
    // the browser has already been through it, and a second call does no harm.
    this.login.forget();
    // Covers the time until the next step has found out which screen to show.
    this.steps.stage.wait();
    this.keyField.value = '';
    // Emptying the field fires no input event either, so its marks are taken off here, and the
    // observer then disables the button.
    clearApiKeyValidation('input-setup-api-key', 'setup-api-key-error');
    await this.steps.checkClaudeInstallation();
  }
}
