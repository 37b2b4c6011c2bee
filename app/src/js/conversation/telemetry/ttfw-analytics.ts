/** Time to first write: how long a turn takes from leaving until its first edit of a script. */
import { accountOfChat } from '../../core/accounts.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type { MeasuredTurn, TtfwAnalyticsApi } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { MSG } from '../../protocol/messages.ts';
import { postReport, type ReportRoute } from './post-report.ts';

const ROUTE: ReportRoute = { path: '/api/analytics/ttfw-event', name: 'TTFW', keepalive: false };

interface Measurement extends MeasuredTurn {
  startedAt: number;
  /** The turn's report is posted, or on its way. */
  emitted: boolean;
}

export class TtfwAnalytics implements TtfwAnalyticsApi {
  private readonly measurements: ChatMap<Measurement>;

  constructor(private readonly hub: Hub) {
    this.measurements = new ChatMap(hub);
    hub.store.turns.onEnded(({ chatId }) => this.finishTurn(chatId));
    hub.store.turns.observe(({ type, isFileSync }, chatId) => {
      if (chatId && type === MSG.SCRIPT_DIFF)
        this.noteFirstWrite(chatId, { isFileSync: Boolean(isFileSync) });
    });
  }

  startTurn(turn: MeasuredTurn): void {
    if (!turn.chatId || !turn.turnId) return;
    this.measurements.set(turn.chatId, { ...turn, startedAt: turn.startedAt ?? Date.now(), emitted: false });
  }

  private finishTurn(chatId: string): void {
    this.measurements.delete(chatId);
  }

  private noteFirstWrite(chatId: string, { isFileSync }: { isFileSync: boolean }): void {
    const turn = this.measurements.get(chatId);
    if (!turn || turn.emitted) return;
    const elapsedMs = Date.now() - turn.startedAt;
    if (!(elapsedMs >= 0)) return;
    turn.emitted = true;
    postReport(this.hub, ROUTE, accountOfChat(this.hub, chatId).key, {
      chat_id: chatId,
      turn_id: turn.turnId,
      provider: turn.provider || 'unknown',
      model: turn.model || 'unknown',
      project_dir: turn.projectDir?.trim() || null,
      source_mode: isFileSync ? 'filesync' : 'sourcecontrol',
      ttfw_ms: Math.round(elapsedMs),
    }).catch((error: unknown) => {
      // The turn's next edit tries again.
      turn.emitted = false;
      console.warn(`[TTFW] Could not report ${turn.turnId}:`, error);
    });
  }
}
