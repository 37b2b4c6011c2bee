import type { FrameHandler } from '../receiving/frame-context.ts';

/** A remote prompt belongs to no chat, whichever one its frame was routed to. */
export const onRemotePrompt: FrameHandler = (hub, { msg }) => hub.remotePrompts.handle(msg);
