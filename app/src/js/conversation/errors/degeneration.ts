/** The helper stops a model that keeps repeating itself. The turn is tried again once; then it is up to the user. */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import type { TurnEnded } from '../../core/turn-events.ts';
import type { OwedResends } from './owed-resends.ts';

const degenAutoRetryDelayMs = 1200;
const degenAutoRetryPollMs = 1000;
const degenAutoRetryMaxPolls = 10;

export class DegenerationRecovery {
  /** Chats that had their one retry, until a turn ends without such a stop: false once the stopped turn has ended. */
  private readonly degenerationRetryPendingByChat: ChatMap<boolean>;

  constructor(
    private readonly hub: Hub,
    private readonly owedResends: OwedResends,
  ) {
    this.degenerationRetryPendingByChat = new ChatMap(hub);
    hub.store.turns.onEnded((end) => this.settleDegenerationRetry(end));
  }

  scheduleDegenerationAutoRetry(chatId: string): void {
    const { hub } = this;
    const isFirst = !this.degenerationRetryPendingByChat.has(chatId);
    this.degenerationRetryPendingByChat.set(chatId, true);
    if (!isFirst) return;
    let polls = 0;
    this.owedResends.owe(chatId, {
      reason: 'degeneration',
      delayMs: degenAutoRetryDelayMs,
      send() {
        polls += 1;
        // The stop is told before the turn's own end.
        if (hub.isChatProcessing(chatId)) return polls > degenAutoRetryMaxPolls ? null : degenAutoRetryPollMs;
        if (hub.wsManager.state === 'open') hub.retryDegenerationRecovery();
        return null;
      },
    });
  }

  private settleDegenerationRetry({ chatId, reason }: TurnEnded): void {
    if (reason !== 'done' && reason !== 'stopped') return;
    if (this.degenerationRetryPendingByChat.get(chatId))
      this.degenerationRetryPendingByChat.set(chatId, false);
    else this.degenerationRetryPendingByChat.delete(chatId);
  }
}
