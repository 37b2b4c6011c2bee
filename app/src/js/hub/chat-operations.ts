/*
 * Hub methods around the open chat: bringing it back at start, sending turns again, signing in to
 * a provider, and the notices and small effects that go with it. Start-up work is put off, the
 * chat until after a paint and the sync replay until the browser is idle. The rest acts at once on
 * the hub's managers or on the page. The methods reach these through `this`, so they have to be
 * called on the hub.
 */
import * as resend from '../conversation/errors/resend.ts';
import type { ChatOperations } from '../core/contracts/chats.ts';
import type { Hub } from '../core/hub.ts';
import { findProjectByChatId } from '../core/project-of-chat.ts';
import { getRaw, KEYS, remove } from '../core/storage.ts';
import { afterPaint } from '../ui/after-paint.ts';
import { scrollChatMessagesToEnd } from '../ui/chat-scroll.ts';
import { el, findById } from '../ui/dom.ts';
import { speak } from '../ui/speak.ts';

const SYNC_REPLAY_LATEST_MS = 2000;

export const chatOperations: ChatOperations & ThisType<Hub> = {
  scheduleActiveChatRestore() {
    // The window shows before a large chat is read.
    afterPaint(() => {
      // The user may have opened a chat meanwhile.
      if (this.store.getActiveChat()) return;
      // The mark is also set when there was no chat to restore. A failure ends here in the log, as
      // nobody waits for this promise.
      this.restoreActiveChat().then(
        () => afterPaint(() => performance.mark('chat-restored')),
        (error: unknown) => console.error('[INIT] Deferred active-chat restore failed:', error),
      );
    });
  },
  // A stored id that no chat answers to is forgotten only once the project tree is known; before
  // that, the chat may just not be loaded yet.
  async restoreActiveChat() {
    const chatId = getRaw(KEYS.activeChat);
    if (!chatId) return;
    if (this.store.getChatById(chatId))
      await this.chatManager.setActive(chatId, undefined, { isAsked: false });
    else if (this.projectManager.treeIsKnown) remove(KEYS.activeChat);
  },
  schedulePendingSyncReplay() {
    // The flag is never taken back here, so a second call does nothing, even after the replay has
    // run.
    if (this.pendingSyncReplayScheduled) return;
    this.pendingSyncReplayScheduled = true;
    requestIdleCallback(
      () => {
        // A failed load is only logged, and the flush below still runs.
        try {
          this.chatSync.loadPendingState();
        } catch (error) {
          console.error('[CHAT_SYNC] Failed to load pending startup state:', error);
        }
        void this.chatSync.flushPendingWork();
      },
      { timeout: SYNC_REPLAY_LATEST_MS },
    );
  },
  // Splits at either separator, so "C:\Games\Obby" and "/home/Obby" both show "Obby", with the
  // full path in the title.
  updateProjectDirDisplay() {
    const display = findById('project-dir-display');
    if (display) {
      const folder = this.projectDir ?? '';
      // A path that ends in a separator is shown whole.
      display.textContent = folder.split(/[/\\]/).at(-1) || folder || 'No project selected';
      display.title = folder;
      display.classList.toggle('no-project', !folder);
    }
    this.rojoManager?.updateButton();
  },
  resendLastUserTurn(chat, options) {
    return resend.resendLastUserTurn(this, chat, options);
  },
  retryCodexPlanRestrictedFailureWithGpt56Terra() {
    return resend.retryCodexPlanRestrictedFailureWithGpt56Terra(this);
  },
  retryAfterProviderReauth() {
    return resend.retryAfterProviderReauth(this);
  },
  continueClaudeInFreshSession({ chatId, opId }) {
    return resend.continueClaudeInFreshSession(this, chatId, opId);
  },
  async startCodexBrowserLoginFromChat() {
    const { setupFlow } = this;
    // A status that can't be had counts as not installed, and leads to the install screen instead
    // of a login.
    if (!(await setupFlow.getProviderStatus('codex'))?.installed) {
      this.returnToLoginScreen('codex');
      return { success: false, error: 'Codex CLI is not installed yet.' };
    }
    setupFlow.setSelectedProvider('codex');
    return setupFlow.postHelperSetup('/setup/start-codex-login?restart=1');
  },
  createRipple(event, button) {
    if (button instanceof HTMLButtonElement && button.disabled) return;
    // A quick second click replaces the running ripple, so a button holds one at a time.
    button.querySelector('.ripple')?.remove();
    // Centres a square on the click. For a 120 by 40 button at left 10, a click at x 50 gives a
    // side of 120 and a left of 50 - 10 - 60 = -20.
    const box = button.getBoundingClientRect();
    const side = Math.max(box.width, box.height);
    const ripple = el('span', {
      class: 'ripple',
      style: {
        width: `${side}px`,
        height: `${side}px`,
        left: `${event.clientX - box.left - side / 2}px`,
        top: `${event.clientY - box.top - side / 2}px`,
      },
    });
    ripple.addEventListener('animationend', () => ripple.remove());
    button.append(ripple);
  },
  returnToLoginScreen(provider, { forceProviderAuth = false, openLogin = false } = {}) {
    this.settings.leave();
    // A provider that is passed in wins over the active chat's, with the hub's selected one as the
    // fallback.
    const target = this.normalizeModelProvider(
      provider ?? this.getChatProvider(this.activeChat, this.modelProvider ?? ''),
    );
    // The sign-in options need all three: Claude, an explicit request, and credits switched off.
    // Otherwise the install screen opens, and `openLogin` has no effect.
    const signIn = target === 'claude' && forceProviderAuth && !this.isUseQuorvexCreditsEnabled();
    if (signIn) {
      this.setupFlow.showAuthOptions(target);
      if (openLogin) setTimeout(() => void this.setupFlow.openProviderLogin(target));
    } else {
      this.setupFlow.showInstallScreen(target);
    }
    const status = findById('auth-recheck-status');
    if (status) status.textContent = signIn ? 'Opening Claude login...' : '';
    status?.classList.toggle('hidden', !signIn);
  },
  // A `text` replaces the message only; the button still follows the project's own key or the
  // Studio key.
  showApiKeyReminder(text) {
    const project = findProjectByChatId(this.projects, this.activeChat?.id);
    const { message, action, open } = project?.hasOwnKey
      ? {
          message: `“${project.name}” has an API key of its own, and Quorvex doesn’t have it any more. Please enter it again, or choose “Use Studio Key” in the project’s menu.`,
          action: 'Enter Folder API Key',
          open: () => this.projectManager.showFolderApiKeyModal(project.id),
        }
      : {
          message: 'Please add your Studio API key in Settings to start chatting with Quorvex.',
          action: 'Open Settings',
          open: () => this.openSettings(),
        };
    const messages = findById('messages');
    // Repeated failures replace the reminder instead of piling up copies.
    messages?.querySelector('.api-key-reminder')?.remove();
    messages?.append(
      el(
        'div',
        { class: 'message assistant api-key-reminder' },
        el('p', {}, text ?? message),
        el(
          'button',
          {
            class: 'btn primary open-settings-btn',
            type: 'button',
            on: { click: open },
          },
          action,
        ),
      ),
    );
    scrollChatMessagesToEnd();
    speak(text ?? message);
  },
};
