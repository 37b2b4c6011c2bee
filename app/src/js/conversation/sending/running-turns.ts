/** Which chats have a turn running, as far as the page can tell. */
import type { Hub } from '../../core/hub.ts';
import { endTurnHere } from '../turn-closing.ts';
import type { TurnRecords } from './turn-records.ts';

/** A turn that seems to run longer has lost the frame that ended it. */
export const STALE_PROCESSING_MS = 12 * 60 * 60_000;

export class RunningTurns {
  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
  ) {}

  isRunning(chatId: string, reason: string): boolean {
    if (this.clearStaleProcessingIfNeeded(chatId, reason)) return false;
    return (
      this.hub.isChatProcessing(chatId) || this.isStopping(chatId) || this.hasFreshProcessingTimestamp(chatId)
    );
  }

  isStopping(chatId: string): boolean {
    return this.turns.of(chatId).pendingStop !== null;
  }

  hasFreshProcessingTimestamp(chatId: string): boolean {
    const startedAt = this.hub.processingStartedAt.get(chatId);
    if (startedAt === undefined) return false;
    if (Date.now() - startedAt < STALE_PROCESSING_MS) return true;
    this.hub.processingStartedAt.delete(chatId);
    return false;
  }

  /** Ends a turn of which nothing has been heard for too long, with the prompts that waited for it. */
  clearStaleProcessingIfNeeded(chatId: string, reason: string): boolean {
    const { hub } = this;
    const ageMs = Date.now() - (hub.processingStartedAt.get(chatId) ?? Date.now());
    if (!hub.isChatProcessing(chatId) || ageMs < STALE_PROCESSING_MS) return false;
    console.warn(
      `[QUEUE] Clearing a turn of ${chatId} after ${Math.round(ageMs / 60_000)} minutes (${reason})`,
    );
    hub.messageQueues.delete(chatId);
    hub.updateQueueIndicator();
    endTurnHere(hub, chatId, 'expired');
    return true;
  }
}
