/** What a turn costs and how full its conversation is, as the helper reports it. */
import type { Hub } from '../../core/hub.ts';
import { MANAGED_TURN_COST } from '../../models/turn-cost-meta.ts';
import { getLatestTurnMessageIndex } from '../../timeline/turns/message-meta.ts';
import type { FrameContext } from './frame-context.ts';
import { parseContent, readFields, readNumber } from './payload.ts';

function isManagedTurn(app: Hub, chatId: string): boolean {
  const meta = app.getStoredTurnActionCostMeta(chatId);
  return (
    meta?.useQuorvexCredits === true ||
    meta?.actionCostBalanceType.trim() === MANAGED_TURN_COST.actionCostBalanceType
  );
}

function chargeRunningTurn(app: Hub, chatId: string, charge: number): void {
  if (app.addTurnActionCost(chatId, charge) <= 0) return;
  app.syncLatestTurnActionCost(chatId);
  app.settings.applyOptimisticCharge(charge);
}

/** Turns on the user's own subscription. */
export function onQuorvexActionsCost(app: Hub, ctx: FrameContext): void {
  const chatId = ctx.targetChatId;
  const charge = readNumber(ctx.msg.cost);
  if (chatId && Number.isFinite(charge) && !isManagedTurn(app, chatId))
    chargeRunningTurn(app, chatId, charge);
}

/** Managed turns. A charge may come so late that it belongs to a turn before the running one. */
export function onQuorvexCreditsCost(app: Hub, ctx: FrameContext): void {
  const { msg, targetChatId: chatId } = ctx;
  const content = readFields(msg.content);
  const charge = readNumber(
    msg.credits_charged ?? msg.creditsCharged ?? content.credits_charged ?? content.creditsCharged,
  );
  if (!chatId || !Number.isFinite(charge) || charge <= 0) return;

  const chargedIndex = readNumber(msg.message_index ?? content.message_index);
  const runningIndex = getLatestTurnMessageIndex(ctx.getTargetChat()?.timeline ?? []);
  if (Number.isInteger(chargedIndex) && chargedIndex > 0 && chargedIndex < runningIndex) {
    const settled = app.messageRenderer.addCompletedTurnActionCost(
      chatId,
      chargedIndex,
      charge,
      MANAGED_TURN_COST,
    );
    if (settled) app.settings.applyOptimisticCharge(charge);
    else {
      console.warn('Could not attach late managed credits cost to completed turn:', {
        session_id: chatId,
        message_index: chargedIndex,
        credits_charged: charge,
      });
    }
    return;
  }
  if (!isManagedTurn(app, chatId)) {
    if (!app.isUseQuorvexCreditsEnabled()) {
      console.warn('Ignoring managed credits cost event for non-managed turn:', {
        session_id: chatId,
        credits_charged: charge,
      });
      return;
    }
    app.ensureManagedTurnActionCostMeta(chatId);
  }
  chargeRunningTurn(app, chatId, charge);
}

export function onContextWindowUsage(app: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  const usage = chat && app.updateChatContextUsage(chat, parseContent(ctx.msg.content));
  if (usage) app.updateCompactionProgressInChat(chat.id, usage);
}
