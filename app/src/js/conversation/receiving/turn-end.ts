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

export function onDone(app: Hub, ctx: FrameContext): void {
  const startedAt = app.processingStartedAt.get(ctx.targetChatId ?? '');
  endTurn(app, ctx, 'done', {
    settleCost(chatId) {
      if (app.completeTurnActionCost(chatId) <= 0) return;
      app.syncLatestTurnActionCost(chatId, startedAt ? Date.now() - startedAt : null);
    },
  });
  app.settings.refreshActions().catch((error: unknown) => {
    console.warn('Post-turn balance refresh failed:', error);
  });
}

export function onStopped(app: Hub, ctx: FrameContext): void {
  console.log('[STOPPED] Inference stopped by user');
  endTurn(app, ctx, 'stopped', { settleCost: (chatId) => app.cancelTurnActionCost(chatId) });
}

/** Without a chat only what belongs to none happens, the release of a waiting prompt included. */
export function endTurn(app: Hub, ctx: FrameContext, reason: EndReason, ending: TurnEnding): void {
  const chatId = ctx.targetChatId;
  aside(() => closeStatus(app, ctx));
  if (chatId) endTurnOfChat(app, ctx, chatId, reason, ending);
  aside(() => clearOwnPlaytest(app, chatId, reason));
  aside(() => app.updateSendButton());
  if (chatId) aside(() => app.messageRenderer.collapseFinishedTurn(chatId));
  app.messageSender.processNextQueued(chatId);
}

function endTurnOfChat(
  app: Hub,
  ctx: FrameContext,
  chatId: string,
  reason: EndReason,
  ending: TurnEnding,
): void {
  const sender = app.messageSender;
  aside(() => app.finalizeCompactionInChat(chatId));
  aside(() => app.messageRenderer.finalizeThinkingInChat(chatId));
  aside(() => {
    // The last scene of a turn that failed isn't worth a place in the chat.
    if (reason !== 'error') app.statusManager.flushBlenderPreview(chatId);
  });
  const compacted = sender.consumePendingCodexCompact(chatId) && reason === 'done';
  aside(() => {
    const chat = ctx.getTargetChat();
    if (!chat) return;
    if (ending.replaceSession) ending.replaceSession(chat);
    else persistProviderSessionState(app, ctx.msg, chat, compacted, `turn_${reason}`);
  });
  sender.settleInFlightOp(chatId, ctx.msg.client_sent_at_ms);
  app.stopProcessingChat(chatId);
  sender.clearStopPending(chatId);
  aside(() => app.planModeManager.handleSessionFinished(chatId, reason));
  aside(() => ending.settleCost(chatId));
}

/** The steps under way are over: on screen, or in the record of a chat that isn't. */
export function closeStatus(app: Hub, ctx: FrameContext): void {
  if (ctx.isOnTargetChat) app.hideStatus();
  else if (ctx.targetChatId) app.finalizeStatusInChat(ctx.targetChatId);
}

/** A playtest of another chat goes on. */
function clearOwnPlaytest(app: Hub, chatId: string | null, reason: EndReason): void {
  const owner = app.store.get('activePlaytestChatId');
  if (owner === null || owner === chatId) app.clearPlaytestState(reason);
}

function persistProviderSessionState(
  app: Hub,
  frame: FrameContext['msg'],
  chat: Chat,
  compacted: boolean,
  reason: string,
): void {
  const { changes, clearsUsage, contextReset } = readSessionUpdate(chat, frame, {
    provider: getTargetProvider(app, chat),
    compacted,
    managedRoute: app.getStoredTurnCreditsMode(chat.id),
  });
  if (!changes) return;
  Object.assign(chat, changes);
  if (clearsUsage) app.clearChatContextUsage(chat, { persist: false, rerender: contextReset });
  app.saveProjects();
  app.chatSync.scheduleChatCommit({ chatId: chat.id, reason });
}
