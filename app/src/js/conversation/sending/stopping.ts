/** Stopping a turn, and what becomes of it when the helper doesn't answer. */
import type { TurnEnd } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { endTurnHere } from '../turn-closing.ts';
import { isLateConfirmation } from './late-confirmation.ts';
import type { TurnRecords } from './turn-records.ts';

export const STOP_CONFIRM_TIMEOUT_MS = 10_000;
export const UNCONFIRMED_TURN_END_MS = 2 * 60_000;

export class Stopping {
  private stopCount = 0;

  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
  ) {}

  /** The chat counts as running until the helper answers, so that what is sent meanwhile waits behind the stop. */
  stopVisibleTurn(): void {
    const { hub } = this;
    const chatId = hub.store.get('activeChatId');
    if (!chatId) return;
    const cancelledRetry = hub.messageHandler.cancelClaudeMissingSessionRetry(chatId);
    if (!hub.isChatProcessing(chatId) || this.turns.isStopping(chatId)) {
      console.log(`[STOP] Nothing to stop in ${chatId}${cancelledRetry ? ' but a resend' : ''}`);
      return;
    }
    const record = this.turns.of(chatId);
    record.stopped = record.inFlightOp;
    if (!record.runtimeWait) hub.aiProviderAnalytics.trackLongThinkingStop(chatId);
    hub.showStatus('Stopping');
    if (!hub.wsManager.send({ type: 'stop', session_id: chatId })) {
      console.warn('[STOP] Not connected: ending the turn here:', chatId);
      endTurnHere(hub, chatId, 'stopped');
      return;
    }
    console.log('[STOP] Asked the helper to stop', chatId);
    this.stopCount += 1;
    record.stopPending = { order: this.stopCount, stopConfirmTimer: this.armStopConfirmTimeout(chatId) };
    // The user has ended it, also when the application closes before the helper confirms that.
    delete hub.store.getChatById(chatId)?.hasOpenTurn;
    hub.updateSendButton();
    // A turn that the helper has never seen gets no answer.
    if (record.runtimeWait) this.finishStopLocally(chatId);
  }

  /** Every end of a turn ends its stop. */
  clearStopPending(chatId: string): void {
    const record = this.turns.of(chatId);
    if (!record.stopPending) return;
    clearTimeout(record.stopPending.stopConfirmTimer);
    record.stopPending = null;
  }

  /** Ends the turns that were stopping, and gives their chats in the order in which their stops began. */
  resetForReconnect(): string[] {
    const stopping: { chatId: string; order: number }[] = [];
    for (const [chatId, record] of this.turns.entries()) {
      // Frames of the old connection can't arrive any more.
      record.locallyFinishedStop = null;
      if (record.stopPending) stopping.push({ chatId, order: record.stopPending.order });
    }
    const chatIds = stopping.sort((a, b) => a.order - b.order).map(({ chatId }) => chatId);
    for (const chatId of chatIds) {
      this.markTurnEndUnconfirmed(chatId);
      endTurnHere(this.hub, chatId, 'stopped');
    }
    return chatIds;
  }

  consumeLocalFinish(chatId: string, end: TurnEnd): boolean {
    const record = this.turns.of(chatId);
    if (!record.locallyFinishedStop) return false;
    const late = isLateConfirmation(record.locallyFinishedStop, end, record.stopPending !== null, Date.now());
    if (late || end.type === 'stopped') record.locallyFinishedStop = null;
    return late;
  }

  markTurnEndUnconfirmed(chatId: string): void {
    this.turns.of(chatId).unconfirmedTurnEndExpiresAt = Date.now() + UNCONFIRMED_TURN_END_MS;
  }

  confirmEnd(chatId: string): void {
    this.turns.of(chatId).unconfirmedTurnEndExpiresAt = 0;
  }

  private armStopConfirmTimeout(chatId: string): ReturnType<typeof setTimeout> {
    return setTimeout(() => this.finishStopLocally(chatId), STOP_CONFIRM_TIMEOUT_MS);
  }

  private finishStopLocally(chatId: string): void {
    const { hub } = this;
    const record = this.turns.of(chatId);
    if (!record.stopPending) return;
    if (hub.wsManager.state !== 'open') {
      // The turn's end releases the next prompt, which would be lost now. The next connection ends the stop.
      record.stopPending.stopConfirmTimer = this.armStopConfirmTimeout(chatId);
      return;
    }
    const request = record.runtimeWait ? null : record.inFlightOp;
    if (request)
      console.warn(`[STOP] No answer within ${STOP_CONFIRM_TIMEOUT_MS} ms, ending the turn of ${chatId}`);
    const clientSentAtMs = request?.clientSentAtMs ?? null;
    if (clientSentAtMs)
      hub.messageHandler.handle({ type: 'stopped', session_id: chatId, client_sent_at_ms: clientSentAtMs });
    else endTurnHere(hub, chatId, 'stopped');
    record.locallyFinishedStop = { at: Date.now(), clientSentAtMs };
    if (request) this.markTurnEndUnconfirmed(chatId);
  }
}
