/** The helper stops a model that keeps repeating itself. The turn is tried again once; then it is up to the user. */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import type { TurnEnded } from '../../core/turn-events.ts';
import { OwedResend } from './owed-resend.ts';

const degenAutoRetryDelayMs = 1200;
const degenAutoRetryPollMs = 1000;
const degenAutoRetryMaxPolls = 10;

/** A chat's run of turns that were stopped for repeating themselves, until one ends without such a stop. */
interface Streak {
  degenerationStopSeenThisTurn: boolean;
  resend: OwedResend;
}

export class DegenerationRecovery {
  private readonly degenerationRetryPendingByChat: ChatMap<Streak>;

  constructor(private readonly hub: Hub) {
    this.degenerationRetryPendingByChat = new ChatMap(hub, ({ resend }) => resend.settle());
    hub.store.turns.onEnded((end) => this.settleDegenerationRetry(end));
  }

  scheduleDegenerationAutoRetry(chatId: string): void {
    const streak = this.degenerationRetryPendingByChat.get(chatId);
    if (streak) {
      streak.degenerationStopSeenThisTurn = true;
      return;
    }
    const resend = new OwedResend(this.hub, chatId);
    this.degenerationRetryPendingByChat.set(chatId, { degenerationStopSeenThisTurn: true, resend });
    resend.after(degenAutoRetryDelayMs, () => this.attempt(chatId, resend, 0));
  }

  cancel(chatId: string): void {
    this.degenerationRetryPendingByChat.get(chatId)?.resend.settle();
  }

  private attempt(chatId: string, resend: OwedResend, polls: number): void {
    const { hub } = this;
    // The stop is told before the turn's own end.
    if (resend.isStillWanted && hub.isChatProcessing(chatId) && polls < degenAutoRetryMaxPolls) {
      resend.after(degenAutoRetryPollMs, () => this.attempt(chatId, resend, polls + 1));
      return;
    }
    resend.settle();
    if (resend.isStillWanted && hub.wsManager.state === 'open') hub.retryDegenerationRecovery();
  }

  private settleDegenerationRetry({ chatId, reason, byFrame }: TurnEnded): void {
    const streak = this.degenerationRetryPendingByChat.get(chatId);
    if (!streak) return;
    const isClean = !streak.degenerationStopSeenThisTurn && (reason === 'done' || reason === 'stopped');
    streak.degenerationStopSeenThisTurn = false;
    if (isClean || !byFrame) streak.resend.settle();
    if (isClean) this.degenerationRetryPendingByChat.delete(chatId);
  }
}
