import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { FrameContext } from './frame-context.ts';

const STEER_NOT_DELIVERED = 'Your message did not reach the running turn. Please send it again.';

export function onSteerAccepted(hub: Hub, ctx: FrameContext): void {
  hub.messageSender.handleSteerAccepted(ctx.msg);
}

/** The running turn goes on. Text that waits for the next one needs no word. */
export function onSteerRejected(hub: Hub, ctx: FrameContext): void {
  const { queued, duplicate } = hub.messageSender.handleSteerRejected(ctx.msg);
  const error = readText(ctx.msg.error).trim() || STEER_NOT_DELIVERED;
  const chat = ctx.getTargetChat();
  if (!queued && !duplicate && chat) hub.addErrorMessageToChat(error, chat, ctx.isOnTargetChat);
}
