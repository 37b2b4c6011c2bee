/** The one way by which every turn ends, with a frame of the helper or without. */
import type { Hub } from '../core/hub.ts';
import { isOnScreen } from '../core/on-screen.ts';
import type { TurnEnded, TurnEndReason } from '../core/turn-events.ts';

/** Drawing and bookkeeping may fail; the turn ends all the same. */
export function aside(step: () => void): void {
  try {
    step();
  } catch (error) {
    console.error('[TURN END] A step failed:', error);
  }
}

/** The steps under way are over. */
export function closeStatus(hub: Hub, chatId: string | null): void {
  if (chatId) hub.finalizeStatusInChat(chatId);
}

/** Ends a turn that no frame will end. `text` becomes its error card. The next queued prompt leaves after this task. */
export function endTurnHere(hub: Hub, chatId: string, reason: TurnEndReason, text = ''): void {
  const request = hub.messageSender.settleInFlightOp(chatId, null);
  const chat = hub.store.getChatById(chatId);
  closeTurn(hub, { chatId, request, reason, text, byFrame: false }, () => {
    if (chat && text) hub.addErrorMessageToChat(text, chat, isOnScreen(hub, chatId));
  });
}

/** `writeOutcome` runs once the turn's rows are closed, while its chat still counts as busy. */
export function closeTurn(hub: Hub, end: TurnEnded, writeOutcome: () => void): void {
  const { chatId, reason } = end;
  const startedAt = hub.processingStartedAt.get(chatId);
  const isKept = reason !== 'deleted';
  // Nobody knows whether the steps under way were completed, so their rows must not say so.
  if (reason === 'disconnected') aside(() => hub.statusManager.finalizeInChat(chatId, { cutOff: true }));
  if (isKept) closeRows(hub, chatId, reason);
  aside(writeOutcome);
  hub.messageSender.forgetTurn(end);
  hub.stopProcessingChat(chatId);
  const outcome = reason === 'done' || reason === 'stopped' ? reason : 'error';
  aside(() => hub.planModeManager.handleSessionFinished(chatId, outcome, end.text));
  // The time of a compaction isn't that of the turn before it.
  const isOwnTime = reason === 'done' && end.request?.kind !== 'compact';
  if (isOwnTime && startedAt) aside(() => hub.syncLatestTurnActionCost(chatId, Date.now() - startedAt));
  hub.store.turns.announceEnd(end);
  aside(() => clearOwnPlaytest(hub, chatId, reason));
  aside(() => hub.updateSendButton());
  if (isKept) aside(() => hub.messageRenderer.collapseFinishedTurn(chatId));
}

/** A helper may have gone on after the page ended its turn. Once it has finished, nothing else would end those rows. */
export function closeStrayRows(hub: Hub, chatId: string): void {
  if (!hub.isChatProcessing(chatId)) closeRows(hub, chatId, 'stopped');
}

function closeRows(hub: Hub, chatId: string, reason: TurnEndReason): void {
  aside(() => closeStatus(hub, chatId));
  aside(() => hub.messageRenderer.finalizeCompactionInChat(chatId, reason === 'done'));
  aside(() => hub.messageRenderer.finalizeThinkingInChat(chatId));
  aside(() => hub.statusManager.flushBlenderPreview(chatId));
}

/** A playtest of another chat goes on. */
export function clearOwnPlaytest(hub: Hub, chatId: string | null, reason: TurnEndReason): void {
  const owner = hub.store.get('activePlaytestChatId');
  if (owner === null || owner === chatId) hub.clearPlaytestState(reason);
}
