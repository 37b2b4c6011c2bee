import type { Hub } from '../../core/hub.ts';
import type { FrameContext } from './frame-context.ts';
import { readText } from './payload.ts';

export function onSteerAccepted(app: Hub, ctx: FrameContext): void {
  app.messageSender.handleSteerAccepted(ctx.msg);
}

/** The running turn goes on. Text that waits for the next one needs no word. */
export function onSteerRejected(app: Hub, ctx: FrameContext): void {
  const { queued, duplicate } = app.messageSender.handleSteerRejected(ctx.msg);
  const error = readText(ctx.msg.error).trim();
  const chat = ctx.getTargetChat();
  if (!queued && !duplicate && error && chat) app.addErrorMessageToChat(error, chat, ctx.isOnTargetChat);
}
