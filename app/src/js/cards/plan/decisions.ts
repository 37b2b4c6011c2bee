/** How a decision of the user reaches the helper, and how its chat keeps it. */
import { refuseWhileEditing } from '../../conversation/rewind/notices.ts';
import { NOT_CONNECTED } from '../../conversation/sending/turn-start.ts';
import { accountOfChat } from '../../core/accounts.ts';
import type { RenderOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { folderOfChat } from '../../core/project-of-chat.ts';
import type { Chat, PlanEnterItem } from '../../core/records.ts';
import type { AskUserAnswerFrame, PlanModeResponseFrame } from '../../protocol/frames.ts';
import { PHASE, setPlanning } from './plan-state.ts';

const ALLOWED = 'Planning approved. Research and plan before you make changes.';

export function persistChatMutation(hub: Hub, chat: Chat, redraw?: RenderOptions): void {
  hub.saveChat(chat);
  if (isOnScreen(hub, chat.id)) hub.messageRenderer.render(redraw);
}

export function addError(hub: Hub, chat: Chat, text: string): void {
  hub.addErrorMessageToChat(text, chat, isOnScreen(hub, chat.id));
}

/**
 * What the decisions of a chat say in words, oldest first, until the agent has taken them up: the helper refuses them in
 * the order in which they came.
 */
const promptsIfRefused = new WeakMap<Chat, string[]>();

/** False when the frame didn't leave; the user has been told why. `promptIfRefused` is empty when nothing is to follow. */
export function sendToServer(
  hub: Hub,
  payload: AskUserAnswerFrame | PlanModeResponseFrame,
  chat: Chat,
  promptIfRefused: string,
): boolean {
  // The agent would go on beside a cut that can still be taken back. To make it final for a decision that the helper may
  // well refuse would cost the user what was cut.
  if (refuseWhileEditing(hub, chat)) return false;
  if (!hub.wsManager.send(payload)) {
    addError(hub, chat, NOT_CONNECTED);
    return false;
  }
  promptsIfRefused.set(chat, [...(promptsIfRefused.get(chat) ?? []), promptIfRefused]);
  if (hub.normalizeModelProvider(hub.modelProvider) === 'codex') startContinuedTurn(hub, chat.id);
  return true;
}

/** No agent waits for the decision any more, so it goes out as a prompt: once the turn that waited for it is over. */
export function sendRefusedDecisionAsPrompt({ messageSender }: Hub, chat: Chat): void {
  const content = promptsIfRefused.get(chat)?.shift();
  if (!content) return;
  const releaseQueue = messageSender.holdQueue(chat.id);
  messageSender.queueMessageForChat(chat.id, { content, images: [] });
  releaseQueue();
}

export function forgetDecisions(chat: Chat): void {
  promptsIfRefused.delete(chat);
}

/** A lost connection may have taken decisions along, or the helper's word on them. */
export function sendLostDecisionsAsPrompts(hub: Hub): void {
  for (const chat of hub.projects.flatMap(({ chats }) => chats)) {
    while (promptsIfRefused.get(chat)?.length) sendRefusedDecisionAsPrompt(hub, chat);
  }
}

/** Codex takes a decision up in a turn of its own. */
function startContinuedTurn(hub: Hub, chatId: string): void {
  const startedAt = Date.now();
  const turn = {
    chatId,
    turnId: `${chatId}:plan:${startedAt}`,
    provider: 'codex',
    model: hub.selectedModel ?? '',
    projectDir: folderOfChat(hub, chatId),
    startedAt,
  };
  const useQuorvexCredits = accountOfChat(hub, chatId).choices?.useQuorvexCredits === true;
  const routePriority = useQuorvexCredits ? hub.getQuorvexCreditsRoutePriority() : 'byo';
  hub.ttfwAnalytics.startTurn(turn);
  hub.aiProviderAnalytics.startTurn({ ...turn, routePriority, useQuorvexCredits });
  hub.startProcessingChat(chatId);
  hub.beginTurnActionCost(chatId, useQuorvexCredits);
  hub.saveStatusToChat(chatId, 'Thinking');
}

export function respondToPlanEnter(
  hub: Hub,
  item: PlanEnterItem,
  action: PlanModeResponseFrame['action'],
): void {
  const chat = hub.store.getChatById(item.sessionId);
  if (!chat) return;
  const isAllowed = action === 'approve';
  const frame = { type: 'plan_mode_response', session_id: chat.id, action } as const;
  if (!sendToServer(hub, frame, chat, isAllowed ? ALLOWED : '')) return;
  item.status = isAllowed ? 'approved' : 'skipped';
  setPlanning(chat, isAllowed, isAllowed ? PHASE.researching : PHASE.skipped);
  persistChatMutation(hub, chat);
}
