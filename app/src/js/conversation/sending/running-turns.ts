/** Which chats have a turn running, as far as the page can tell. However long it takes: the computer may have slept. */
import type { Hub } from '../../core/hub.ts';
import type { TurnRecords } from './turn-records.ts';

export class RunningTurns {
  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
  ) {}

  isRunning(chatId: string): boolean {
    return this.hub.isChatProcessing(chatId) || this.isStopping(chatId);
  }

  isStopping(chatId: string): boolean {
    return this.turns.of(chatId).pendingStop !== null;
  }
}
