/** The way back from an expired sign-in. That of ChatGPT is renewed without leaving the chat. */

import { accountOnScreen } from '../../core/accounts.ts';
import { delay } from '../../core/delay.ts';
import type { Hub } from '../../core/hub.ts';
import {
  readSignInProvider,
  type SignInProvider,
  signInProviderOfModel,
} from '../../models/sign-in-provider.ts';
import { type Child, el } from '../../ui/dom.ts';
import { messageList } from '../list/message-list.ts';
import {
  createActionRow,
  createCardButton,
  createStatusLine,
  offerFocus,
  showButton,
  showStatus,
} from './card-controls.ts';
import { asRetryButton } from './retry-button.ts';

const CODEX_REAUTH_BUTTON_LABEL = 'Sign in to ChatGPT again';
const CODEX_REAUTH_POLL_INTERVAL_MS = 2000;
const CODEX_REAUTH_POLL_TIMEOUT_MS = 10 * 60_000;
const MAX_UNREADABLE_ANSWERS = 3;

const TRY_AGAIN_LABEL = 'Try signing in again';

function inferReturnToLoginProvider(hub: Hub, explicit: unknown): SignInProvider {
  const model = hub.selectedModel ?? '';
  const chat = hub.store.getActiveChat();
  return (
    readSignInProvider(explicit) ??
    signInProviderOfModel(model, hub.getProviderForModel(model)) ??
    readSignInProvider(chat && hub.getChatProvider(chat, hub.modelProvider ?? '')) ??
    readSignInProvider(hub.modelProvider) ??
    'codex'
  );
}

export function createSignInControls(hub: Hub, provider: unknown): HTMLElement[] {
  const useCredits = asRetryButton(
    createCardButton('use-credits-btn', 'Use Quorvex Credits instead', () =>
      hub.switchToQuorvexCreditsAndRetry(),
    ),
  );
  showForRoute(hub, useCredits);
  return inferReturnToLoginProvider(hub, provider) === 'claude'
    ? createClaudeControls(hub, useCredits)
    : createCodexControls(hub, useCredits);
}

/** Credits are a way out only for who pays with a subscription. */
function showForRoute(hub: Hub, useCredits: Element): void {
  useCredits.classList.toggle('hidden', accountOnScreen(hub).choices?.useQuorvexCredits === true);
}

/** The route may be switched anywhere, not only in the card. */
export function followRoute(hub: Hub): void {
  hub.store.subscribe('modelSelection', () => {
    for (const button of messageList()?.querySelectorAll('.use-credits-btn') ?? []) showForRoute(hub, button);
  });
}

const createExpiryMessage = (...text: Child[]) => el('div', { class: 'error-expiry' }, text);

function createClaudeControls(hub: Hub, useCredits: HTMLButtonElement): HTMLElement[] {
  const signIn = () => hub.returnToLoginScreen('claude', { forceProviderAuth: true, openLogin: true });
  return [
    createExpiryMessage(
      'Looks like your Anthropic login expired. Please sign in again from the AI Providers Screen. ',
      'If the terminal does not prompt you to sign in, run ',
      el('code', { class: 'inline-code' }, '/logout'),
      ' and then ',
      el('code', { class: 'inline-code' }, '/login'),
      " in that provider's terminal.",
    ),
    createActionRow(createCardButton('primary sign-in-btn', 'Sign in to Claude again', signIn), useCredits),
  ];
}

interface CodexControls {
  signIn: HTMLButtonElement;
  retry: HTMLButtonElement;
  status: HTMLElement;
}

function createCodexControls(hub: Hub, useCredits: HTMLButtonElement): HTMLElement[] {
  const controls: CodexControls = {
    signIn: createCardButton('primary sign-in-btn', CODEX_REAUTH_BUTTON_LABEL, () =>
      startCodexLoginFromChatCta(hub, controls),
    ),
    retry: asRetryButton(
      createCardButton('primary retry-message-btn hidden', 'Retry message', () =>
        hub.retryAfterProviderReauth(),
      ),
    ),
    status: createStatusLine(),
  };
  return [
    createExpiryMessage(
      'Your ChatGPT sign-in expired. Sign in again to keep using your ChatGPT subscription.',
    ),
    createActionRow(controls.signIn, controls.retry, useCredits),
    controls.status,
  ];
}

/** The message is never sent again by the sign-in itself. */
async function startCodexLoginFromChatCta(hub: Hub, { signIn, retry, status }: CodexControls): Promise<void> {
  showButton(signIn, 'Opening ChatGPT sign-in...', 'busy');
  showStatus(status, '');
  const started = await hub
    .startCodexBrowserLoginFromChat()
    .catch((error: unknown) => ({ success: false, error: error instanceof Error ? error.message : '' }));
  if (!started.success) {
    showButton(signIn, TRY_AGAIN_LABEL, 'ready');
    showStatus(status, started.error || 'Could not open ChatGPT sign-in.', 'error');
    offerFocus(signIn);
    return;
  }
  showButton(signIn, 'Waiting for ChatGPT sign-in...', 'busy');
  showStatus(
    status,
    'Finish signing in in the browser tab that just opened. If it picks the wrong account, log out there and sign in again.',
  );
  const outcome = await waitForCodexChatLogin(hub, status);
  if (outcome === 'detached') return;
  showButton(signIn, TRY_AGAIN_LABEL, 'ready');
  if (typeof outcome === 'object') {
    showStatus(status, `ChatGPT sign-in did not finish: ${outcome.error}`, 'error');
    offerFocus(signIn);
    return;
  }
  // The picker leaves out the models of a provider that was signed out.
  void hub.refreshModelOptions();
  retry.classList.remove('hidden');
  offerFocus(retry);
  if (outcome === 'timeout') {
    showStatus(status, 'Once you have signed in, retry your message.');
    return;
  }
  signIn.classList.add('hidden');
  showStatus(status, 'Signed in to ChatGPT. Retry your message to pick up where you left off.', 'success');
}

type LoginOutcome = 'signed_in' | 'timeout' | 'detached' | { error: string };

async function waitForCodexChatLogin(hub: Hub, card: HTMLElement): Promise<LoginOutcome> {
  const deadline = Date.now() + CODEX_REAUTH_POLL_TIMEOUT_MS;
  let unreadable = 0;
  while (Date.now() < deadline && unreadable < MAX_UNREADABLE_ANSWERS) {
    await delay(CODEX_REAUTH_POLL_INTERVAL_MS);
    if (!card.isConnected) return 'detached';
    const login = await hub.setupFlow.getCodexBrowserLoginStatus();
    unreadable = login ? 0 : unreadable + 1;
    if (!login || login.running === true) continue;
    if (login.success !== false && !login.error) return 'signed_in';
    return { error: login.error || 'the sign-in closed before it finished.' };
  }
  return 'timeout';
}
