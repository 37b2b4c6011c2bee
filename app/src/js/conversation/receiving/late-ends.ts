/** A frame that ends no turn any more may still bring what the chat lacks. */
import type { LateTurnEnd } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { readError } from '../errors/turn-errors.ts';
import type { FrameContext } from './frame-context.ts';
import { persistProviderSessionState } from './turn-end.ts';

export function onLateTurnEnd(hub: Hub, ctx: FrameContext, { request, reason }: LateTurnEnd): void {
  const chat = ctx.getTargetChat();
  console.log(`[TURN END] A late "${ctx.msg.type}" ends nothing in`, ctx.targetChatId);
  // The user has been told of the first and asked for the second.
  if (!chat || reason === 'error' || reason === 'stopped') return;
  const text = ctx.msg.type === 'error' ? readError(ctx.msg).text : '';
  if (text) hub.addErrorMessageToChat(text, chat, ctx.isOnTargetChat);
  // The helper went on with a turn that the page had given up.
  const isLatest = request === hub.messageSender.getLastSentOp(chat.id) && !hub.isChatProcessing(chat.id);
  if (reason === 'disconnected' && isLatest) persistProviderSessionState(hub, ctx, chat, request);
}
