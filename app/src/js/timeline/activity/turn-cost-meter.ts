/** What the running turn of each chat has cost so far: the sum of its own charges, never a difference of balances. */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import type { TurnCostMeta } from '../../core/records.ts';

export class TurnCostMeter {
  private readonly turnActionCostByChat: ChatMap<number>;
  /** Outlives its chat: the last charges of a deleted chat still reach the balance, by the route of their turn. */
  private readonly turnActionCostMetaByChat = new Map<string, TurnCostMeta>();
  /** The route that the turn was sent on; outlives the cost, because a turn's end still asks for it. */
  private readonly turnCreditsModeByChat: ChatMap<boolean>;

  constructor(hub: Hub) {
    this.turnActionCostByChat = new ChatMap(hub);
    this.turnCreditsModeByChat = new ChatMap(hub);
  }

  begin(chatId: string, meta: TurnCostMeta | null): void {
    if (!chatId) return;
    this.reset(chatId);
    this.turnCreditsModeByChat.delete(chatId);
    if (!meta) return;
    this.turnActionCostMetaByChat.set(chatId, { ...meta });
    if (typeof meta.useQuorvexCredits === 'boolean')
      this.turnCreditsModeByChat.set(chatId, meta.useQuorvexCredits);
  }

  reset(chatId: string): void {
    if (!chatId) return;
    this.turnActionCostByChat.set(chatId, 0);
    this.turnActionCostMetaByChat.delete(chatId);
  }

  cancel(chatId: string): void {
    this.turnActionCostByChat.delete(chatId);
    this.turnActionCostMetaByChat.delete(chatId);
  }

  ensureMeta(chatId: string, meta: TurnCostMeta): void {
    if (chatId && !this.turnActionCostMetaByChat.has(chatId))
      this.turnActionCostMetaByChat.set(chatId, { ...meta });
  }

  /** Gives the new sum. */
  add(chatId: string, charge: unknown): number {
    const sum = this.get(chatId);
    const delta = Number(charge);
    if (!chatId || !Number.isFinite(delta) || delta === 0) return sum;
    const total = Math.max(0, sum + delta);
    this.turnActionCostByChat.set(chatId, total);
    return total;
  }

  /** A turn that cost something keeps its sum until the next one begins. */
  complete(chatId: string): number {
    const sum = this.get(chatId);
    if (sum > 0) return sum;
    this.cancel(chatId);
    return 0;
  }

  get(chatId: string): number {
    return this.turnActionCostByChat.get(chatId) ?? 0;
  }

  getMeta(chatId: string): TurnCostMeta | null {
    return this.turnActionCostMetaByChat.get(chatId) ?? null;
  }

  getTurnCreditsMode(chatId: string): boolean | null {
    return this.turnCreditsModeByChat.get(chatId) ?? null;
  }
}
