import { accountOfChat } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';

/** A prompt is sent again unasked only in the open chat, never when the user has stopped it or is editing a message. */
export function mayResendUnasked(hub: Hub, chatId: string): boolean {
  const chat = hub.store.getActiveChat();
  if (chat?.id !== chatId || hub.messageEditor.isEditing(chat)) return false;
  return !hub.messageSender.wasLastRequestStopped(chatId);
}

/**
 * A resend that the page is about to make by itself. It belongs to the request that failed: after any other prompt it
 * would run that one a second time. The chat's queue waits until it is settled.
 */
export class OwedResend {
  private readonly failed: string;
  private readonly payer: string;
  private readonly releaseQueue: () => void;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly hub: Hub,
    private readonly chatId: string,
  ) {
    this.failed = this.describeLatest();
    this.payer = this.describePayer();
    this.releaseQueue = hub.messageSender.holdQueue(chatId);
  }

  /** True while nothing has been sent to the chat since, and nobody else would pay for the resend. */
  get isStillWanted(): boolean {
    return (
      mayResendUnasked(this.hub, this.chatId) &&
      this.describeLatest() === this.failed &&
      this.describePayer() === this.payer
    );
  }

  after(delayMs: number, step: () => void): void {
    this.timer = setTimeout(step, delayMs);
  }

  /** The resend was made or given up. */
  settle(): void {
    clearTimeout(this.timer);
    this.releaseQueue();
  }

  private describePayer(): string {
    const { key, choices } = accountOfChat(this.hub, this.chatId);
    return `${key} ${choices?.useQuorvexCredits}`;
  }

  /** A steer, and a prompt that waits for its runtime, are no request yet. */
  private describeLatest(): string {
    const prompt = this.hub.store.getChatById(this.chatId)?.timeline?.findLast(({ type }) => type === 'user');
    return `${this.hub.messageSender.getLastSentOp(this.chatId)?.id} ${prompt?.id}`;
  }
}
