/**
 * The frames that end a turn: the chat keeps the provider's session, and the next waiting prompt leaves. All of it
 * happens before the next frame is looked at.
 */
import type { SentOperation } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { aside, clearOwnPlaytest, closeTurn } from '../turn-closing.ts';
import { type FrameContext, getTargetProvider } from './frame-context.ts';
import { readSessionUpdate } from './session-state.ts';

type FrameEndReason = 'done' | 'stopped' | 'error';

/** Writes the outcome of a turn into its chat; `request` is what had started that turn. */
type WriteOutcome = (chat: Chat, request: SentOperation | null) => void;

export function onDone(hub: Hub, ctx: FrameContext): void {
  endTurn(hub, ctx, 'done', '', (chat, request) => persistProviderSessionState(hub, ctx, chat, request));
  hub.settings.refreshActions().catch((error: unknown) => {
    console.warn('Post-turn balance refresh failed:', error);
  });
}

export function onStopped(hub: Hub, ctx: FrameContext): void {
  console.log('[STOPPED] Inference stopped by user');
  endTurn(hub, ctx, 'stopped', '', (chat, request) => persistProviderSessionState(hub, ctx, chat, request));
}

/** Without a chat only what belongs to none happens, the release of a waiting prompt included. */
export function endTurn(
  hub: Hub,
  ctx: FrameContext,
  reason: FrameEndReason,
  text: string,
  writeOutcome: WriteOutcome,
): void {
  const chatId = ctx.targetChatId;
  if (chatId) {
    const request = hub.messageSender.settleInFlightOp(chatId, ctx.msg.client_sent_at_ms);
    closeTurn(hub, { chatId, request, reason, text, byFrame: true }, () => {
      const chat = ctx.getTargetChat();
      if (chat) writeOutcome(chat, request);
    });
  } else aside(() => clearOwnPlaytest(hub, null, reason));
  hub.messageSender.processNextQueued(chatId);
}

export function persistProviderSessionState(
  hub: Hub,
  { msg }: FrameContext,
  chat: Chat,
  request: SentOperation | null,
): void {
  const { changes, clearsUsage, contextReset } = readSessionUpdate(chat, msg, {
    // A managed turn runs as Codex, whosever model the chat shows.
    provider: request?.provider ?? getTargetProvider(hub, chat),
    compacted: hub.messageSender.consumePendingCodexCompact(chat.id) && msg.type === 'done',
    managedRoute: hub.getStoredTurnCreditsMode(chat.id),
  });
  if (!changes) return;
  Object.assign(chat, changes);
  if (clearsUsage) hub.clearChatContextUsage(chat, { rerender: contextReset });
  hub.projectManager.markChatDirty(chat.id);
  const accountId = request?.accountId;
  hub.chatSync.scheduleChatCommit({ chatId: chat.id, reason: `turn_${msg.type}`, accountId });
}
