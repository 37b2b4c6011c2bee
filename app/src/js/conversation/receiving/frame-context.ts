/** What the handler of a frame gets to know about the chat that the frame belongs to. */
import type { Hub } from '../../core/hub.ts';
import type { Chat, ProviderId } from '../../core/records.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';
import type { DegenerationRecovery } from '../errors/degeneration.ts';
import type { FreshSessionRecovery } from '../errors/fresh-session.ts';

export interface FrameContext {
  readonly msg: Received<InboundFrame>;
  readonly targetChatId: string | null;
  /** A handler draws only when this is true. It writes into the chat's record in any case. */
  readonly isOnTargetChat: boolean;
  /** Looked up anew each time; a stub as it is. */
  getTargetChat(): Chat | null;
}

/** All that the handlers keep from one frame to the next. */
export interface Recoveries {
  readonly freshSession: FreshSessionRecovery;
  readonly degeneration: DegenerationRecovery;
}

/** Runs to its end before the next frame is looked at. What it starts on the side is not waited for. */
export type FrameHandler = (hub: Hub, ctx: FrameContext, recoveries: Recoveries) => void;

/** A frame that names no chat belongs to the one that runs, when there is just one. */
export function pickTargetChat(sessionId: string, processingChatIds: ReadonlySet<string>): string | null {
  if (sessionId) return sessionId;
  const [only, ...others] = processingChatIds;
  return others.length === 0 ? (only ?? null) : null;
}

export function createContext(
  hub: Hub,
  msg: Received<InboundFrame>,
  targetChatId: string | null,
): FrameContext {
  return {
    msg,
    targetChatId,
    isOnTargetChat: targetChatId !== null && hub.store.getActiveChat()?.id === targetChatId,
    getTargetChat: () => hub.store.getChatById(targetChatId),
  };
}

export function getTargetProvider(hub: Hub, chat: Chat | null): ProviderId {
  const selected = hub.modelProvider ?? '';
  return chat ? hub.getChatProvider(chat, selected) : hub.normalizeModelProvider(selected);
}
