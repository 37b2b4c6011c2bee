/** The one way out that an error card offers. Whether it still applies is decided at the click. */
import type { ErrorCardOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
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
import { createSignInControls } from './sign-in-row.ts';

const CLAUDE_FRESH_SESSION_LABEL = 'Continue in a fresh session (history will be re-sent)';
const CLAUDE_FRESH_SESSION_STALE_LABEL = 'Fresh session no longer available';
const CLAUDE_FRESH_SESSION_STALE_TITLE =
  'A later message, a completed turn or a provider/model change replaced the request this would resend. Send a new message to continue.';

export function createCardActions(
  hub: Hub,
  { cta, ctaProvider, freshSessionOp }: ErrorCardOptions,
): HTMLElement[] {
  switch (cta) {
    case 'return_to_login_screen':
      return createSignInControls(hub, ctaProvider);
    case 'switch_to_gpt56terra_codex_and_retry': {
      const retry = () => hub.retryCodexPlanRestrictedFailureWithGpt56Terra();
      const button = createCardButton('retry-terra-btn', 'Use GPT 5.6 Terra and retry', retry);
      return [createActionRow(asRetryButton(button))];
    }
    case 'return_to_provider_setup': {
      const open = () => hub.returnToLoginScreen(ctaProvider ?? 'codex');
      return [createActionRow(createCardButton('provider-setup-btn', 'Open AI Providers Screen', open))];
    }
    case 'claude_fresh_session':
      return [createActionRow(createFreshSessionButton(hub, freshSessionOp?.id ?? ''))];
    case 'reinstall_claude_cli':
      return createReinstallControls(hub);
    default:
      return [];
  }
}

function createFreshSessionButton(hub: Hub, opId: string): HTMLButtonElement {
  const button = createCardButton('primary claude-fresh-session-btn', '', () =>
    hub.continueClaudeInFreshSession({ opId }),
  );
  button.dataset.freshOp = opId;
  applyClaudeFreshSessionButtonState(hub, button);
  return button;
}

function applyClaudeFreshSessionButtonState(hub: Hub, button: HTMLButtonElement): void {
  const chat = hub.store.getActiveChat();
  const isReady =
    chat !== null && hub.messageHandler.isClaudeFreshSessionActionReady(chat, button.dataset.freshOp ?? '');
  button.textContent = isReady ? CLAUDE_FRESH_SESSION_LABEL : CLAUDE_FRESH_SESSION_STALE_LABEL;
  button.title = isReady ? '' : CLAUDE_FRESH_SESSION_STALE_TITLE;
  button.disabled = !isReady;
  button.classList.toggle('is-stale', !isReady);
}

export function refreshClaudeFreshSessionButtons(hub: Hub): void {
  const buttons = messageList()?.querySelectorAll<HTMLButtonElement>('.claude-fresh-session-btn') ?? [];
  for (const button of buttons) applyClaudeFreshSessionButtonState(hub, button);
}

function createReinstallControls(hub: Hub): HTMLElement[] {
  const status = createStatusLine();
  const button: HTMLButtonElement = createCardButton('reinstall-claude-btn', 'Reinstall Claude Code', () =>
    reinstallClaudeCliFromChatCta(hub, button, status),
  );
  return [createActionRow(button), status];
}

async function reinstallClaudeCliFromChatCta(
  hub: Hub,
  button: HTMLButtonElement,
  status: HTMLElement,
): Promise<void> {
  const { setupFlow } = hub;
  showButton(button, 'Reinstalling Claude Code...', 'busy');
  showStatus(status, 'Downloading the latest official build and verifying it — this can take a minute.');
  const { success, version, error } = await setupFlow.reinstallClaudeCliViaHelper({
    onProgress: (progress) => showStatus(status, setupFlow.formatClaudeReinstallProgress(progress)),
  });
  if (success) {
    void hub.refreshModelOptions();
    showButton(button, 'Claude Code reinstalled', 'spent');
    showStatus(
      status,
      `Reinstalled and verified${version ? ` (${version})` : ''} — retry your message.`,
      'success',
    );
  } else {
    showButton(button, 'Try reinstalling again', 'ready');
    showStatus(status, error || 'Claude Code reinstall failed.', 'error');
    offerFocus(button);
  }
}
