/** Tells a user who is looking elsewhere that a turn has finished: a chime, and a notification that opens its chat. */
import type { TaskNotificationManagerApi } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import { getRaw, KEYS, set } from '../../core/storage.ts';
import { playChime } from './chime.ts';

const DEFAULT_NOTIFICATION_DURATION_MS = 10_000;
const FINISHED = 'The AI finished its task.';

interface ChatContext {
  projectId: string;
  projectName: string;
  chatTitle: string;
}

/**
 * The user is asked only while nothing has been decided. An earlier refusal gives false without a
 * question, and so does a platform that has no notifications.
 */
async function ensurePermission(): Promise<boolean> {
  if (typeof Notification === 'undefined') return false;
  const { permission } = Notification;
  return (permission === 'default' ? await Notification.requestPermission() : permission) === 'granted';
}

export class TaskNotificationManager implements TaskNotificationManagerApi {
  /**
   * Only the stored text `false` turns this off, so a user who has never chosen gets
   * notifications. The sound below follows the same rule.
   */
  enabled = getRaw(KEYS.taskCompletionNotifications) !== 'false';
  soundEnabled = getRaw(KEYS.taskCompletionSound) !== 'false';
  private isWindowFocused = true;
  private isWindowHovered = true;
  private isBound = false;
  /**
   * The notification shown last. The timer of an older one compares itself with this before it
   * closes anything.
   */
  private activeNotification: Notification | null = null;

  /**
   * Listens from the moment it is made. Turns that failed or were stopped are passed over. Nobody
   * waits for the notification, so its errors must be caught here.
   */
  constructor(private readonly hub: Hub) {
    hub.store.turns.onEnded(({ chatId, reason }) => {
      if (reason !== 'done') return;
      this.notifyTaskCompleted(chatId).catch((error: unknown) => {
        console.warn('[NOTICE] Could not show the notification:', error);
      });
    });
  }

  setEnabled(enabled: boolean): void {
    this.enabled = enabled;
    set(KEYS.taskCompletionNotifications, enabled);
  }

  setSoundEnabled(enabled: boolean): void {
    this.soundEnabled = enabled;
    set(KEYS.taskCompletionSound, enabled);
  }

  /**
   * Until this has run, both flags stay true and only a hidden document counts as looking
   * elsewhere. A second call adds no second set of listeners.
   */
  bindWindowState(): void {
    if (this.isBound) return;
    this.isBound = true;
    const note = (isFocused: boolean, isHovered: boolean) => {
      this.isWindowFocused = isFocused;
      this.isWindowHovered = isHovered;
    };
    // The page can't ask where the pointer is, so focus stands in for it until the first pointer
    // event.
    note(document.hasFocus(), document.hasFocus());
    // Focus counts as hover too. Otherwise a user who came back by keyboard, with the pointer
    // still outside, would be told of turns that they are watching.
    window.addEventListener('focus', () => note(true, true));
    window.addEventListener('blur', () => note(false, this.isWindowHovered));
    // The window itself isn't told when the pointer comes or leaves.
    document.documentElement.addEventListener('mouseenter', () => note(this.isWindowFocused, true));
    document.documentElement.addEventListener('mouseleave', () => note(this.isWindowFocused, false));
    document.addEventListener('visibilitychange', () => {
      // After the window is shown again, hover stays false until the pointer enters or a focus
      // event arrives.
      if (document.hidden) note(false, false);
      else note(document.hasFocus(), this.isWindowHovered);
    });
  }

  /**
   * One sign of absence is enough: a focused window that the pointer has left still gets a notice.
   */
  private shouldNotifyForBackgroundCompletion(): boolean {
    return document.hidden || !this.isWindowFocused || !this.isWindowHovered;
  }

  /**
   * Attention is judged once, when the turn ends: a user who returns during the chime is still
   * notified. The chat's names are read before the waiting too. Where sound is blocked, the chime
   * can hold the notification back for a second.
   */
  private async notifyTaskCompleted(chatId: string): Promise<void> {
    if (!this.shouldNotifyForBackgroundCompletion()) return;
    const context = this.getChatContext(chatId);
    await this.playCompletionSound();
    await this.showNotification(chatId, context);
  }

  /**
   * Null when no project holds the chat. The notification then has general wording, and a click on
   * it opens no chat.
   */
  private getChatContext(chatId: string): ChatContext | null {
    for (const { id, name, chats } of this.hub.projects) {
      const chat = chats.find((candidate) => candidate.id === chatId);
      if (chat)
        return {
          projectId: id,
          projectName: name || 'Unnamed Project',
          chatTitle: chat.title || 'Untitled Chat',
        };
    }
    return null;
  }

  private async playCompletionSound(): Promise<void> {
    if (this.soundEnabled) await playChime();
  }

  private async showNotification(chatId: string, context: ChatContext | null): Promise<void> {
    // The setting is checked first, so a user who has turned notifications off is never asked for
    // permission.
    if (!this.enabled || !(await ensurePermission())) return;
    this.activeNotification?.close();
    const notification = new Notification(
      context ? `${context.chatTitle} completed` : 'Quorvex task completed',
      {
        body: context ? `${context.projectName} • ${FINISHED}` : FINISHED,
        icon: new URL('assets/icon.png', location.href).href,
        tag: `quorvex-task-complete-${chatId}`,
      },
    );
    notification.addEventListener('click', () => {
      window.focus();
      // The chat opens all the same in a window that stays behind.
      shellBridge()
        ?.focusWindow?.()
        .catch(() => {});
      if (context) void this.hub.chatManager.setActive(chatId, context.projectId);
      notification.close();
    });
    // Set before the timer can run, since the timer closes only the notification that is found
    // here.
    this.activeNotification = notification;
    setTimeout(() => {
      // A notification that was replaced is closed already. Closing it again would close the newer one if both have the
      // same tag.
      if (this.activeNotification !== notification) return;
      this.activeNotification = null;
      notification.close();
    }, DEFAULT_NOTIFICATION_DURATION_MS);
  }
}
