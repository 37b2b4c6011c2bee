/** Which balance the latest turn of each chat is charged to. What it costs stands in the chat's timeline. */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import type { TurnCostMeta } from '../../core/records.ts';

export class TurnCostMeter {
  /** Outlives its chat: the last charges of a deleted chat still reach the balance, by the route of their turn. */
  private readonly turnActionCostMetaByChat = new Map<string, TurnCostMeta>();
  /** The route that the turn was sent on, which a turn's end still asks for. */
  private readonly turnCreditsModeByChat: ChatMap<boolean>;

  constructor(hub: Hub) {
    this.turnCreditsModeByChat = new ChatMap(hub);
  }

  begin(chatId: string, meta: TurnCostMeta | null): void {
    if (!chatId) return;
    this.turnActionCostMetaByChat.delete(chatId);
    this.turnCreditsModeByChat.delete(chatId);
    if (!meta) return;
    this.turnActionCostMetaByChat.set(chatId, { ...meta });
    if (typeof meta.useQuorvexCredits === 'boolean')
      this.turnCreditsModeByChat.set(chatId, meta.useQuorvexCredits);
  }

  ensureMeta(chatId: string, meta: TurnCostMeta): void {
    if (chatId && !this.turnActionCostMetaByChat.has(chatId))
      this.turnActionCostMetaByChat.set(chatId, { ...meta });
  }

  getMeta(chatId: string): TurnCostMeta | null {
    return this.turnActionCostMetaByChat.get(chatId) ?? null;
  }

  getTurnCreditsMode(chatId: string): boolean | null {
    return this.turnCreditsModeByChat.get(chatId) ?? null;
  }
}
