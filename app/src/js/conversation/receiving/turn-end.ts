/**
 * The end of a turn: rows settle, the chat keeps the provider's session, and the next waiting prompt leaves. All of it
 * happens before the next frame is looked at.
 */
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { type FrameContext, getTargetProvider } from './frame-context.ts';
import { readSessionUpdate } from './session-state.ts';

export type EndReason = 'done' | 'stopped' | 'error';

/** What the ends of a turn do differently. */
export interface TurnEnding {
  settleCost(chatId: string): void;
  /** In place of keeping the session fields that the frame brings. */
  replaceSession?: (chat: Chat) => void;
}

/** Drawing and bookkeeping may fail; the turn ends all the same. */
export function aside(step: () => void): void {
  try {
    step();
  } catch (error) {
    console.error('[TURN END] A step failed:', error);
  }
}

export function onDone(hub: Hub, ctx: FrameContext): void {
  const startedAt = hub.processingStartedAt.get(ctx.targetChatId ?? '');
  endTurn(hub, ctx, 'done', {
    settleCost(chatId) {
      if (hub.completeTurnActionCost(chatId) <= 0) return;
      hub.syncLatestTurnActionCost(chatId, startedAt ? Date.now() - startedAt : null);
    },
  });
  hub.settings.refreshActions().catch((error: unknown) => {
    console.warn('Post-turn balance refresh failed:', error);
  });
}

export function onStopped(hub: Hub, ctx: FrameContext): void {
  console.log('[STOPPED] Inference stopped by user');
  endTurn(hub, ctx, 'stopped', { settleCost: (chatId) => hub.cancelTurnActionCost(chatId) });
}

/** Without a chat only what belongs to none happens, the release of a waiting prompt included. */
export function endTurn(hub: Hub, ctx: FrameContext, reason: EndReason, ending: TurnEnding): void {
  const chatId = ctx.targetChatId;
  aside(() => closeStatus(hub, ctx));
  if (chatId) endTurnOfChat(hub, ctx, chatId, reason, ending);
  aside(() => clearOwnPlaytest(hub, chatId, reason));
  aside(() => hub.updateSendButton());
  if (chatId) aside(() => hub.messageRenderer.collapseFinishedTurn(chatId));
  hub.messageSender.processNextQueued(chatId);
}

function endTurnOfChat(
  hub: Hub,
  ctx: FrameContext,
  chatId: string,
  reason: EndReason,
  ending: TurnEnding,
): void {
  const sender = hub.messageSender;
  aside(() => hub.finalizeCompactionInChat(chatId));
  aside(() => hub.messageRenderer.finalizeThinkingInChat(chatId));
  aside(() => {
    // The last scene of a turn that failed isn't worth a place in the chat.
    if (reason !== 'error') hub.statusManager.flushBlenderPreview(chatId);
  });
  const compacted = sender.consumePendingCodexCompact(chatId) && reason === 'done';
  aside(() => {
    const chat = ctx.getTargetChat();
    if (!chat) return;
    if (ending.replaceSession) ending.replaceSession(chat);
    else persistProviderSessionState(hub, ctx.msg, chat, compacted, `turn_${reason}`);
  });
  sender.settleInFlightOp(chatId, ctx.msg.client_sent_at_ms);
  hub.stopProcessingChat(chatId);
  sender.clearStopPending(chatId);
  aside(() => hub.planModeManager.handleSessionFinished(chatId, reason));
  aside(() => ending.settleCost(chatId));
}

/** The steps under way are over: on screen, or in the record of a chat that isn't. */
export function closeStatus(hub: Hub, ctx: FrameContext): void {
  if (ctx.isOnTargetChat) hub.hideStatus();
  else if (ctx.targetChatId) hub.finalizeStatusInChat(ctx.targetChatId);
}

/** A playtest of another chat goes on. */
function clearOwnPlaytest(hub: Hub, chatId: string | null, reason: EndReason): void {
  const owner = hub.store.get('activePlaytestChatId');
  if (owner === null || owner === chatId) hub.clearPlaytestState(reason);
}

function persistProviderSessionState(
  hub: Hub,
  frame: FrameContext['msg'],
  chat: Chat,
  compacted: boolean,
  reason: string,
): void {
  const { changes, clearsUsage, contextReset } = readSessionUpdate(chat, frame, {
    provider: getTargetProvider(hub, chat),
    compacted,
    managedRoute: hub.getStoredTurnCreditsMode(chat.id),
  });
  if (!changes) return;
  Object.assign(chat, changes);
  if (clearsUsage) hub.clearChatContextUsage(chat, { persist: false, rerender: contextReset });
  hub.saveProjects();
  hub.chatSync.scheduleChatCommit({ chatId: chat.id, reason });
}
