import { ChatMap } from '../../core/chat-map.ts';
import type { LateTurnEnd, SentOperation } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import type { LocalFinish } from './late-confirmation.ts';

interface PendingStop {
  /** Stops are released in the order in which they began. */
  order: number;
  /** Ends the turn when the helper doesn't confirm the stop. */
  stopConfirmTimer: ReturnType<typeof setTimeout>;
}

/** What the sender remembers of a chat, beyond its single turns. */
export interface TurnRecord {
  /** The request that was written to the helper and that no frame has ended yet. */
  inFlightOp: SentOperation | null;
  lastSentOp: SentOperation | null;
  /** The newest requests that are over, for the frames that still echo them. */
  ended: LateTurnEnd[];
  queueHolds: Set<symbol>;
  /** The turn waits for the managed route's runtime. The helper has nothing of it yet. */
  runtimeWait: AbortController | null;
  /** The request on the wire is a Codex compact. */
  pendingCodexCompact: boolean;
  stopPending: PendingStop | null;
  /** The request that the user last pressed Stop for, however it ended. */
  stopped: SentOperation | null;
  locallyFinishedStop: LocalFinish | null;
  /** Up to this time the helper may still run a turn that the page has ended by itself. */
  unconfirmedTurnEndExpiresAt: number;
  pendingRewind: boolean;
}

export class TurnRecords {
  private readonly records: ChatMap<TurnRecord>;
  private lastStamp = 0;

  constructor(hub: Hub) {
    this.records = new ChatMap(hub, ({ stopPending, runtimeWait }) => {
      clearTimeout(stopPending?.stopConfirmTimer);
      runtimeWait?.abort();
    });
  }

  of(chatId: string): TurnRecord {
    let record = this.records.get(chatId);
    if (!record) {
      record = {
        inFlightOp: null,
        lastSentOp: null,
        ended: [],
        queueHolds: new Set(),
        runtimeWait: null,
        pendingCodexCompact: false,
        stopPending: null,
        stopped: null,
        locallyFinishedStop: null,
        unconfirmedTurnEndExpiresAt: 0,
        pendingRewind: false,
      };
      this.records.set(chatId, record);
    }
    return record;
  }

  /** The chat counts as running until its stop is confirmed. */
  isStopping(chatId: string): boolean {
    return this.of(chatId).stopPending !== null;
  }

  /** The time at which a request is written. It names the request too, so no two are alike. */
  nextStamp(): number {
    this.lastStamp = Math.max(Date.now(), this.lastStamp + 1);
    return this.lastStamp;
  }

  entries(): [chatId: string, record: TurnRecord][] {
    return [...this.records];
  }
}
