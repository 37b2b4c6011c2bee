/** A frame that ends no turn any more may still bring what the chat lacks. */
import type { LateTurnEnd } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { MSG } from '../../protocol/messages.ts';
import { isFreshSessionCard } from '../errors/fresh-session.ts';
import { readError, showTrailingError } from '../errors/turn-errors.ts';
import { closeStrayRows } from '../turn-closing.ts';
import type { FrameContext, Recoveries } from './frame-context.ts';
import { persistProviderSessionState } from './turn-end.ts';

export function onLateTurnEnd(
  hub: Hub,
  ctx: FrameContext,
  recoveries: Recoveries,
  { request, reason }: LateTurnEnd,
): void {
  const { msg } = ctx;
  const chat = ctx.getTargetChat();
  console.log(`[TURN END] A late "${msg.type}" ends nothing in`, ctx.targetChatId);
  if (!chat) return;
  closeStrayRows(hub, chat.id);
  if (reason === 'stopped') return;

  const isLatest = request === hub.messageSender.getLastSentOp(chat.id) && !hub.isChatProcessing(chat.id);
  // One card for each failed turn.
  if (msg.type === MSG.ERROR && reason !== 'error') {
    const error = readError(msg);
    if (isLatest) showTrailingError(hub, recoveries, chat, request, error);
    else if (error.text) hub.addErrorMessageToChat(error.text, chat, ctx.isOnTargetChat);
  }
  // The helper went on with a turn that the page had given up. A session that was just found missing stays gone.
  const wasGivenUp = reason === 'disconnected' || (reason === 'error' && msg.type === MSG.DONE);
  if (wasGivenUp && isLatest && !isFreshSessionCard(chat.timeline?.at(-1))) {
    persistProviderSessionState(hub, ctx, chat, request);
  }
}
