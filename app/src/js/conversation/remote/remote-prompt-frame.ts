import type { FrameHandler } from '../receiving/frame-context.ts';

/** It belongs to no chat, whichever one it was routed to. */
export const onRemotePrompt: FrameHandler = (hub, { msg }) => hub.remotePrompts.handle(msg);
