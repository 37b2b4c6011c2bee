/** Sending a chat's last request again, and what the actions of error cards prepare for it. */
import type { ExecutionSelection, SendOptions } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import type { Chat, ImageAttachment, TimelineItem } from '../../core/records.ts';
import { CODEX_FREE_DEFAULT_MODEL } from '../../models/model-catalog.ts';
import { readWrittenText } from '../../timeline/list/prompt-text.ts';
import { findNewestRequest } from '../../timeline/turns/requests.ts';
import { refuseWhileEditing } from '../rewind/notices.ts';
import { findChoice } from '../sending/execution.ts';

interface ResentPrompt {
  promptId?: string;
  content: string;
  images: ImageAttachment[];
  /** The agent had begun to answer the request. */
  wasAnswered: boolean;
}

function promptToResend(timeline: readonly TimelineItem[]): ResentPrompt | null {
  const { prompt, isFailedCompact, since } = findNewestRequest(timeline);
  if (isFailedCompact) return { content: '/compact', images: [], wasAnswered: false };
  if (!prompt) return null;
  const content = readWrittenText(prompt);
  const images = prompt.images ?? [];
  const wasAnswered = since.some(
    (item) => (item.type === 'assistant' || item.type === 'emit') && readTrimmedText(item.content) !== '',
  );
  return content || images.length > 0 ? { promptId: prompt.id, content, images, wasAnswered } : null;
}

export function getFreshSessionResendSelection(hub: Hub, chat: Chat): ExecutionSelection {
  const { provider, model } = findChoice(hub, chat);
  return hub.messageSender.getExecutionSelection(chat, provider, model);
}

export function resendLastUserTurn(hub: Hub, chat: Chat, options: SendOptions = {}): boolean {
  const prompt = promptToResend(chat.timeline ?? []);
  if (!prompt) return false;
  return hub.messageSender.sendContentToChat(prompt.content, chat, true, prompt.images, {
    promptId: prompt.promptId,
    contentWhenResumed: prompt.wasAnswered ? 'Continue' : undefined,
    ...options,
  });
}

/** Resuming the session would fail every turn to come; without it the next one rebuilds it from the timeline. */
export function clearClaudeSessionState(hub: Hub, chat: Chat): void {
  chat.claudeSessionId = null;
  chat.turnCheckpoints = {};
  chat.hasHistory = false;
  hub.projectManager.markChatDirty(chat.id);
}

/** The open chat, if its last request may be sent again. */
export function findChatToRetry(hub: Hub): Chat | null {
  const chat = hub.store.getActiveChat();
  return chat && !hub.isChatProcessing(chat.id) && !refuseWhileEditing(hub, chat) ? chat : null;
}

export function retryCodexPlanRestrictedFailureWithGpt56Terra(hub: Hub): boolean {
  const chat = findChatToRetry(hub);
  if (!chat || !promptToResend(chat.timeline ?? [])) return false;
  const model = CODEX_FREE_DEFAULT_MODEL;
  Object.assign(chat, { provider: 'codex', model, updatedAt: Date.now() });
  hub.clearChatContextUsage(chat, { rerender: false });
  hub.selectModel('codex', model);
  hub.saveProjects();
  hub.renderProjectList();
  return resendLastUserTurn(hub, chat, { contentWhenResumed: undefined });
}

export function retryAfterProviderReauth(hub: Hub): boolean {
  const chat = findChatToRetry(hub);
  if (!chat) return false;
  // The helper's warm session still holds the expired sign-in.
  hub.wsManager.send({ type: 'delete_session', session_id: chat.id });
  if (chat.codexThreadId) {
    // Only the account that made a thread can resume it, and the user may have signed in with another.
    chat.codexThreadId = null;
    chat.codexThreadCredits = null;
    hub.saveProjects();
  }
  return resendLastUserTurn(hub, chat);
}

export function continueClaudeInFreshSession(hub: Hub, chatId: string | undefined, opId: string): boolean {
  const chat = findChatToRetry(hub);
  if (!chat || (chatId && chatId !== chat.id)) return false;
  if (!hub.messageHandler.isClaudeFreshSessionActionReady(chat, opId)) {
    hub.messageRenderer.refreshClaudeFreshSessionButtons();
    return false;
  }
  hub.wsManager.send({ type: 'delete_session', session_id: chat.id });
  clearClaudeSessionState(hub, chat);
  hub.messageSender.rewindNextTurn(chat.id);
  return resendLastUserTurn(hub, chat);
}
