/** What a chat keeps of the provider's session, by the frame that ended its turn. */
import { readText } from '../../core/outside-values.ts';
import type { Chat, ProviderId, ProviderSession } from '../../core/records.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';

export interface SessionUpdate {
  /** Null when the frame tells nothing of the session. */
  changes: Partial<ProviderSession> | null;
  /** The known size of the conversation no longer holds. */
  clearsUsage: boolean;
  contextReset: boolean;
}

export interface TurnFacts {
  provider: ProviderId;
  /** The turn was a compact that this page asked for. */
  compacted: boolean;
  /** The route that the turn ran on, where it is known. */
  managedRoute: boolean | null;
}

/** An absent field leaves the chat's as it is. */
export function readSessionUpdate(
  chat: ProviderSession & Pick<Chat, 'timeline'>,
  frame: Received<InboundFrame>,
  turn: TurnFacts,
): SessionUpdate {
  const changes: Partial<ProviderSession> = {};
  const contextReset = turn.provider === 'codex' && (turn.compacted || frame.context_reset === true);
  let clearsUsage = contextReset;

  if (contextReset) {
    changes.codexThreadId = null;
    changes.codexThreadCredits = null;
    changes.hasHistory = false;
    // The only step that moves this boundary: later Codex turns are told only the items after it.
    if (chat.timeline) changes.codexCompactedTimelineIndex = chat.timeline.length;
  }

  const claudeSessionId = readText(frame.claude_session_id);
  if (claudeSessionId) {
    const checkpoints = frame.turn_checkpoints;
    changes.claudeSessionId = claudeSessionId;
    changes.turnCheckpoints =
      typeof checkpoints === 'object' && checkpoints !== null ? { ...checkpoints } : {};
  }

  if (Object.hasOwn(frame, 'codex_thread_id')) {
    const stored = contextReset ? null : chat.codexThreadId;
    const threadId = readText(frame.codex_thread_id) || null;
    if (threadId === null) changes.codexThreadCredits = null;
    else if (threadId !== stored) changes.codexThreadCredits = turn.managedRoute;
    changes.codexThreadId = threadId;
    clearsUsage ||= threadId === null && turn.provider === 'codex';
  } else if (frame.has_history === false && chat.codexThreadId) {
    changes.codexThreadId = null;
    changes.codexThreadCredits = null;
    clearsUsage = true;
  }

  if (typeof frame.has_history === 'boolean') {
    changes.hasHistory = frame.has_history;
    clearsUsage ||= !frame.has_history;
  }
  return { changes: Object.keys(changes).length > 0 ? changes : null, clearsUsage, contextReset };
}
