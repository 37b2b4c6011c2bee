/**
 * A turn on the managed route can end before its last charge reaches the page. When its chat is opened, the site tells
 * what the turn cost in the end.
 */

import { accountOfChat } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord } from '../../core/outside-values.ts';
import type { Chat, ReplyItem } from '../../core/records.ts';
import { MANAGED_TURN_COST, readCostMeta } from '../../models/turn-cost-meta.ts';
import { resolveSiteUrlForApiKey } from '../../setup/sign-in/api-validation.ts';
import { chargesOf, costOf } from '../../timeline/turns/costs.ts';
import { isReplyItem, opensTurn } from '../../timeline/turns/turns.ts';

const BILLING_REPAIR_TIMEOUT_MS = 5000;
const BILLING_REPAIR_EPSILON = 1e-6;
/** This long after a chat's last word, the site has booked all that its turns have cost. */
const LAST_CHARGE_MS = 60_000;

export interface ManagedTurn {
  messageIndex: number;
  storedCost: number;
}

function managedCostOf(reply: ReplyItem): number {
  return costOf(chargesOf(reply).find((charge) => readCostMeta(charge) === MANAGED_TURN_COST) ?? {});
}

/** The last turn that shows a cost of the managed route. */
export function findLatestManagedCreditsTurn({ timeline }: Pick<Chat, 'timeline'>): ManagedTurn | null {
  let messages = 0;
  let messageIndex = 0;
  let latest: ManagedTurn | null = null;
  for (const item of timeline ?? []) {
    if (item.type === 'user') messages += 1;
    if (opensTurn(item)) messageIndex = messages;
    const storedCost = isReplyItem(item) && messageIndex > 0 ? managedCostOf(item) : 0;
    if (storedCost > 0) latest = { messageIndex, storedCost };
  }
  return latest;
}

export class ManagedCostRepair {
  private readonly billingRepairInFlight = new Set<string>();
  /** What a turn shows once the site has told its whole cost: such a turn isn't asked about again. */
  private readonly settledCosts = new Map<string, number>();

  constructor(private readonly hub: Hub) {}

  /** Whether the shown cost was raised. Never rejects. */
  async repairLatestManagedCreditsTurn(chat: Chat): Promise<boolean> {
    const turn = findLatestManagedCreditsTurn(chat);
    const apiKey = accountOfChat(this.hub, chat.id).key;
    if (!turn || !apiKey) return false;
    const turnId = `${chat.id}:${turn.messageIndex}`;
    if (this.settledCosts.get(turnId) === turn.storedCost || this.billingRepairInFlight.has(turnId))
      return false;
    this.billingRepairInFlight.add(turnId);
    try {
      const charged = await this.askForCharge(turnId, apiKey);
      const isRaised = this.raise(chat, turn.messageIndex, charged);
      const shown = findLatestManagedCreditsTurn(chat);
      const isSettled = charged > 0 && shown?.messageIndex === turn.messageIndex && this.isLongOver(chat);
      if (isSettled) this.settledCosts.set(turnId, shown.storedCost);
      return isRaised;
    } catch (error) {
      const tookTooLong = error instanceof Error && error.name === 'TimeoutError';
      if (!tookTooLong) console.warn('[BILLING] Could not repair the latest managed credits label:', error);
      return false;
    } finally {
      this.billingRepairInFlight.delete(turnId);
    }
  }

  private isLongOver({ id, timeline }: Chat): boolean {
    const lastWordAt = timeline?.at(-1)?.timestamp ?? 0;
    return !this.hub.store.isChatProcessing(id) && Date.now() - lastWordAt > LAST_CHARGE_MS;
  }

  private async askForCharge(turnId: string, apiKey: string): Promise<number> {
    const site = resolveSiteUrlForApiKey(apiKey, this.hub.config.siteUrl);
    const response = await fetch(`${site}/api/ai/credits/request?turn_id=${encodeURIComponent(turnId)}`, {
      headers: { Authorization: `Bearer ${apiKey}` },
      signal: AbortSignal.timeout(BILLING_REPAIR_TIMEOUT_MS),
    });
    const answer: unknown = response.ok ? await response.json() : null;
    const charged = isRecord(answer) ? answer.credits_charged : null;
    return typeof charged === 'number' && Number.isFinite(charged) ? charged : 0;
  }

  /** The shown cost is only ever raised. It is read again: a late cost frame may have put it right meanwhile. */
  private raise(chat: Chat, messageIndex: number, charged: number): boolean {
    const { hub } = this;
    const turn = findLatestManagedCreditsTurn(chat);
    if (turn?.messageIndex !== messageIndex) return false;
    const missing = charged - turn.storedCost;
    if (missing <= BILLING_REPAIR_EPSILON) return false;
    const raised = hub.messageRenderer.addCompletedTurnActionCost(
      chat.id,
      messageIndex,
      missing,
      MANAGED_TURN_COST,
    );
    if (!raised) return false;
    hub.projectManager.markChatDirty(chat.id);
    hub.chatSync.scheduleChatCommit({ chatId: chat.id, reason: 'managed_credits_reload_repair' });
    return true;
  }
}
