/** What a turn costs and how full its conversation is, as the helper reports it. */
import { accountIdForApiKey } from '../../core/account-key.ts';
import { accountOfChat, accountOnScreen } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';
import { toFiniteNumber } from '../../core/outside-values.ts';
import type { TurnCostMeta } from '../../core/records.ts';
import { MANAGED_TURN_COST, OWN_TURN_COST } from '../../models/turn-cost-meta.ts';
import { costOfRunningTurn } from '../../timeline/turns/turn-costs.ts';
import { getLatestTurnMessageIndex, wholeTimeline } from '../../timeline/turns/turns.ts';
import type { FrameContext } from './frame-context.ts';
import { parseContent, readFields } from './payload.ts';

function isManagedTurn(hub: Hub, chatId: string): boolean {
  const meta = hub.getStoredTurnActionCostMeta(chatId);
  return (
    meta?.useQuorvexCredits === true ||
    meta?.actionCostBalanceType.trim() === MANAGED_TURN_COST.actionCostBalanceType
  );
}

/** The counter shows one account, and the turn may have run under another. */
function takeOffCounter(hub: Hub, chatId: string, charge: number): void {
  const shownId = accountIdForApiKey(accountOnScreen(hub).key);
  if (hub.messageSender.getLastSentOp(chatId)?.accountId === shownId)
    hub.settings.applyOptimisticCharge(charge);
}

function chargeLatestTurn(hub: Hub, chatId: string, charge: number, meta: TurnCostMeta): void {
  hub.addTurnActionCost(chatId, charge, meta);
  takeOffCounter(hub, chatId, charge);
}

/** Turns on the user's own subscription. */
export function onQuorvexActionsCost(hub: Hub, ctx: FrameContext): void {
  const chatId = ctx.targetChatId;
  const charge = toFiniteNumber(ctx.msg.cost);
  if (chatId && charge && !isManagedTurn(hub, chatId)) {
    chargeLatestTurn(hub, chatId, charge, OWN_TURN_COST);
  }
}

/** Managed turns. A charge may come so late that it belongs to a turn before the running one. */
export function onQuorvexCreditsCost(hub: Hub, ctx: FrameContext): void {
  const { msg, targetChatId: chatId } = ctx;
  const content = readFields(msg.content);
  const charge = toFiniteNumber(
    msg.credits_charged ?? msg.creditsCharged ?? content.credits_charged ?? content.creditsCharged,
  );
  if (!chatId || charge === null || charge <= 0) return;

  const chat = ctx.getTargetChat();
  const latestIndex = getLatestTurnMessageIndex(chat ? wholeTimeline(chat) : []);
  const chargedIndex = toFiniteNumber(msg.message_index ?? content.message_index) || latestIndex;
  // While a rewind is open, the latest turn is over too, and its reply lies in the backup.
  const isOver = chargedIndex < latestIndex || Boolean(chat?.editBackup);
  if (Number.isInteger(chargedIndex) && chargedIndex > 0 && isOver) {
    const settled = hub.messageRenderer.addCompletedTurnActionCost(
      chatId,
      chargedIndex,
      charge,
      MANAGED_TURN_COST,
    );
    if (settled) takeOffCounter(hub, chatId, charge);
    else {
      console.warn('Could not attach late managed credits cost to completed turn:', {
        session_id: chatId,
        message_index: chargedIndex,
        credits_charged: charge,
      });
    }
    return;
  }
  // The last charge of an attempt may come after its retry on the user's own subscription.
  const hasCostCredits = chat !== null && (costOfRunningTurn(chat, MANAGED_TURN_COST).actionCost ?? 0) > 0;
  if (!isManagedTurn(hub, chatId) && !hasCostCredits) {
    if (!accountOfChat(hub, chatId).choices?.useQuorvexCredits) {
      console.warn('Ignoring managed credits cost event for non-managed turn:', {
        session_id: chatId,
        credits_charged: charge,
      });
      return;
    }
    hub.ensureManagedTurnActionCostMeta(chatId);
  }
  chargeLatestTurn(hub, chatId, charge, MANAGED_TURN_COST);
}

export function onContextWindowUsage(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const usage = chat && hub.updateChatContextUsage(chat, parseContent(ctx.msg.content));
  if (usage) hub.updateCompactionProgressInChat(chat.id, usage);
}
