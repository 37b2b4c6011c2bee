import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { Chat } from '../../core/records.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';
import { type FrameContext, getTargetProvider } from '../receiving/frame-context.ts';
import { parseContent, readFields } from '../receiving/payload.ts';
import { endTurn, persistProviderSessionState } from '../receiving/turn-end.ts';
import { aside } from '../turn-closing.ts';
import { isClaudeMissingSessionMessage } from './detection-text.ts';

export interface TurnError {
  text: string;
  code: string;
}

/** The content knows more than the frame's own `error`; text that isn't JSON is the message itself. */
export function readError(frame: Received<InboundFrame>): TurnError {
  const { content } = frame;
  const fields = readFields(content);
  const isPlainText = typeof content === 'string' && parseContent(content) === null;
  return {
    text:
      readText(fields.message) || readText(fields.error) || (isPlainText && content) || readText(frame.error),
    code: readText(frame.error_code) || readText(fields.code),
  };
}

/** Resuming the session would fail every turn to come; without it the next one rebuilds it from the timeline. */
function forgetClaudeSession(hub: Hub, chat: Chat): void {
  chat.claudeSessionId = null;
  chat.turnCheckpoints = {};
  chat.hasHistory = false;
  hub.saveProjects();
  hub.wsManager.send({ type: 'delete_session', session_id: chat.id });
}

export function onError(hub: Hub, ctx: FrameContext): void {
  const { msg, targetChatId } = ctx;
  const { text, code } = readError(msg);
  const isMissingSession = code === 'claude_session_not_found' || isClaudeMissingSessionMessage(text);
  const isFinal = code !== '' || readText(msg.error) !== '';
  if (isMissingSession && !isFinal && targetChatId && hub.isChatProcessing(targetChatId)) {
    // What Claude Code printed; the error that ends the turn follows.
    console.log('[CLAUDE] Waiting for the end of a turn whose conversation is missing:', targetChatId);
    return;
  }
  endTurn(hub, ctx, 'error', text, (chat, request) => {
    if (text) aside(() => hub.addErrorMessageToChat(text, chat, ctx.isOnTargetChat));
    const provider = request?.provider ?? getTargetProvider(hub, chat);
    if (isMissingSession && provider === 'claude') forgetClaudeSession(hub, chat);
    else persistProviderSessionState(hub, ctx, chat, request);
  });
}
