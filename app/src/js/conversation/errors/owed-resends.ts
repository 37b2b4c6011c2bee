/** What the page is about to send again by itself: in the open chat only, and one request at most. */
import { accountOfChat } from '../../core/accounts.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type { OwedResend } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';

type Entry = OwedResend & { timer: ReturnType<typeof setTimeout> };

export class OwedResends {
  private readonly entries: ChatMap<Entry>;

  constructor(private readonly hub: Hub) {
    this.entries = new ChatMap(hub, ({ timer }) => clearTimeout(timer));
  }

  get(chatId: string): OwedResend | undefined {
    return this.entries.get(chatId);
  }

  /** False when it isn't wanted, or not at this cost. */
  owe(chatId: string, resend: OwedResend): boolean {
    if (!this.isWanted(chatId)) return false;
    const payer = this.describePayer(chatId);
    const wait = (delayMs: number) => {
      const timer = setTimeout(() => {
        if (!this.isWanted(chatId) || this.describePayer(chatId) !== payer) {
          this.cancel(chatId);
          return;
        }
        this.entries.delete(chatId);
        const nextDelayMs = resend.send();
        if (nextDelayMs) wait(nextDelayMs);
        else this.hub.updateSendButton();
      }, delayMs);
      this.entries.set(chatId, { ...resend, timer });
    };
    this.cancel(chatId);
    wait(resend.delayMs);
    this.hub.updateSendButton();
    return true;
  }

  /** By Stop, an edit, any other prompt of the chat and the way to another one. */
  cancel(chatId: string): boolean {
    const entry = this.entries.get(chatId);
    if (!entry) return false;
    clearTimeout(entry.timer);
    this.entries.delete(chatId);
    entry.onCancelled?.();
    this.hub.updateSendButton();
    return true;
  }

  private isWanted(chatId: string): boolean {
    const { hub } = this;
    const chat = hub.store.getActiveChat();
    const isOpen = chat?.id === chatId && !hub.messageEditor.isEditing(chat);
    return isOpen && !hub.messageSender.wasLastRequestStopped(chatId) && !this.isUnpaid(chatId);
  }

  /** The credits that the turn would need are known to be used up. */
  private isUnpaid(chatId: string): boolean {
    const { choices } = accountOfChat(this.hub, chatId);
    return choices?.useQuorvexCredits === true && (this.hub.getManagedCreditsRemaining() ?? 1) <= 0;
  }

  private describePayer(chatId: string): string {
    const { key, choices } = accountOfChat(this.hub, chatId);
    return `${key} ${choices?.useQuorvexCredits}`;
  }
}
