/** What the running turn of each chat has cost so far: the sum of its own charges, never a difference of balances. */
import type { TurnCostMeta } from '../core/records.ts';

export class TurnCostMeter {
  private readonly sums = new Map<string, number>();
  private readonly metas = new Map<string, TurnCostMeta>();
  /** The route that the turn was sent on; outlives the cost, because a turn's end still asks for it. */
  private readonly managedRoutes = new Map<string, boolean>();

  begin(chatId: string, meta: TurnCostMeta | null): void {
    if (!chatId) return;
    this.reset(chatId);
    this.managedRoutes.delete(chatId);
    if (!meta) return;
    this.metas.set(chatId, { ...meta });
    if (typeof meta.useQuorvexCredits === 'boolean') this.managedRoutes.set(chatId, meta.useQuorvexCredits);
  }

  reset(chatId: string): void {
    if (!chatId) return;
    this.sums.set(chatId, 0);
    this.metas.delete(chatId);
  }

  cancel(chatId: string): void {
    this.sums.delete(chatId);
    this.metas.delete(chatId);
  }

  ensureMeta(chatId: string, meta: TurnCostMeta): void {
    if (chatId && !this.metas.has(chatId)) this.metas.set(chatId, { ...meta });
  }

  /** Gives the new sum. */
  add(chatId: string, charge: unknown): number {
    const sum = this.get(chatId);
    const delta = Number(charge);
    if (!chatId || !Number.isFinite(delta) || delta === 0) return sum;
    const total = Math.max(0, sum + delta);
    this.sums.set(chatId, total);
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
    return this.sums.get(chatId) ?? 0;
  }

  getMeta(chatId: string): TurnCostMeta | null {
    return this.metas.get(chatId) ?? null;
  }

  getManagedRoute(chatId: string): boolean | null {
    return this.managedRoutes.get(chatId) ?? null;
  }
}
