/** The three things that the user can do with a written plan. */
import { endTurnHere } from '../../conversation/turn-closing.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, PlanReviewItem } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { addError, persistChatMutation, sendToServer } from './decisions.ts';
import { closeReview, PHASE, setPlanning } from './plan-state.ts';

/**
 * Stands in for plan text that is missing or blank, so the prompt has something below its
 * "Approved plan:" line.
 */
export const EMPTY_PLAN = 'Plan is ready.';

const QUESTION = 'Quorvex has written up a plan and is ready to execute. Would you like to proceed?';
const PLAN_NOTICE = '<strong>Plan implementation started in new chat.</strong>';
const AS_PLAN = { userBubbleVariant: 'plan' } as const;

/**
 * Joins the opening, the shared instructions and the plan into one text, a line each. The two
 * builders below differ only in the opening they pass. The plan is typed unknown because it comes
 * from a stored item, so it is read through readTrimmedText and not used as it is.
 */
function buildImplementationPrompt(opening: string[], planText: unknown): string {
  return [
    ...opening,
    'Treat permissions as pre-approved unless a hard blocker requires explicit confirmation.',
    'If a step is unclear, state the assumption briefly and continue.',
    '',
    'Approved plan:',
    readTrimmedText(planText) || EMPTY_PLAN,
  ].join('\n');
}

function buildNewThreadImplementationPrompt(planText: unknown): string {
  return buildImplementationPrompt(
    ['Implement this approved plan in this new thread.', 'Follow the plan step-by-step and execute it now.'],
    planText,
  );
}

function buildCurrentThreadImplementationPrompt(planText: unknown): string {
  return buildImplementationPrompt(
    ['Implement this approved plan in this thread now.', 'Follow the plan step-by-step and execute it.'],
    planText,
  );
}

export function renderPlanExecutionPrompt(hub: Hub, item: PlanReviewItem): HTMLElement {
  // All three handlers have the signature of enterPlanProposeMode, so one factory serves each
  // button. A fourth choice needs only a handler that takes the hub, the chat and the item.
  function createChoice(look: string, text: string, act: typeof enterPlanProposeMode): HTMLElement {
    const click = () => {
      // The chat is looked up at the click and not when the panel is drawn. If the store no longer
      // has it by then, the button does nothing.
      const chat = hub.store.getChatById(item.sessionId);
      if (chat) act(hub, chat, item);
    };
    return el('button', { class: `${look} plan-choice`, type: 'button', on: { click } }, text);
  }
  return el(
    'section',
    { class: 'composer plan-panel plan-prompt', tabIndex: -1, attrs: { 'aria-label': 'Plan review' } },
    el('p', { class: 'plan-prompt-title' }, QUESTION),
    createChoice(
      'btn primary',
      '1. Implement plan in a new thread (clear context)',
      startNewThreadAndImplementPlan,
    ),
    createChoice('btn', '2. Implement plan in this thread', startImplementationInCurrentThread),
    createChoice('btn', '3. Propose Changes', enterPlanProposeMode),
  );
}

/**
 * Gives back what sendToServer reports. Both implement choices call this first and leave on false,
 * so an approval that was not sent changes neither the item nor the planning state.
 */
function acknowledgePlanReviewDecision(hub: Hub, chat: Chat): boolean {
  return sendToServer(
    hub,
    { type: 'plan_mode_response', session_id: chat.id, action: 'approve', feedback: '' },
    chat,
    // No prompt for a refusal: both choices send the plan itself.
    '',
  );
}

/**
 * Four cases. A chat on screen is stopped through the hub if it is processing, and otherwise only
 * loses its status line. A chat off screen that is processing is stopped by its id, and an idle
 * one needs nothing.
 */
function clearWorkingStateForChat(hub: Hub, chat: Chat): void {
  const isProcessing = hub.isChatProcessing(chat.id);
  if (isOnScreen(hub, chat.id)) {
    if (isProcessing) hub.stopInference();
    else hub.hideStatus();
  } else if (isProcessing) {
    hub.wsManager.send({ type: 'stop', session_id: chat.id });
    // The branch for the chat on screen leaves the stop to the hub. Here the frame is sent by
    // hand, so the turn must be ended by hand too.
    endTurnHere(hub, chat.id, 'stopped');
  }
}

/**
 * Closes the item, notes the feedback and ends planning before the one save at the end, so the
 * stored chat holds all three changes together.
 */
function finalizePlanReview(
  hub: Hub,
  chat: Chat,
  item: PlanReviewItem,
  status: 'approved' | 'thread_started',
  feedback: string,
): void {
  closeReview(item, status);
  item.feedback = feedback;
  setPlanning(chat, false, PHASE.approved);
  persistChatMutation(hub, chat);
}

/**
 * The order matters: the approval must go out first, then the old turn is cleared, then the review
 * is closed and saved, and only then does the new prompt go to the same chat.
 */
function startImplementationInCurrentThread(hub: Hub, chat: Chat, item: PlanReviewItem): void {
  if (!acknowledgePlanReviewDecision(hub, chat)) return;
  clearWorkingStateForChat(hub, chat);
  finalizePlanReview(hub, chat, item, 'approved', 'Proceed with implementation in this thread.');
  // The prompt waits for a stop that is under way, whose confirmation would else end the new turn.
  hub.submitAutoPromptToChat(buildCurrentThreadImplementationPrompt(item.planText), chat, AS_PLAN);
}

function startNewThreadAndImplementPlan(hub: Hub, source: Chat, item: PlanReviewItem): void {
  if (!acknowledgePlanReviewDecision(hub, source)) return;
  clearWorkingStateForChat(hub, source);
  const project = findProjectOfChat(hub.projects, source);
  // Leaves before the notice and the closing of the review, so the source chat doesn't claim that
  // a new thread was started.
  if (!project) {
    addError(hub, source, 'Unable to start implementation thread: source project was not found.');
    return;
  }
  // The notice goes into the timeline before finalizePlanReview, whose save then covers it as
  // well.
  hub.addToTimeline({ type: 'raw_html', subtype: 'plan_notice', text: '', html: PLAN_NOTICE }, source);
  finalizePlanReview(hub, source, item, 'thread_started', 'Execution moved to a new thread.');
  // The approval may have set the agent to work here, of which the page knows nothing yet.
  hub.wsManager.send({ type: 'stop', session_id: source.id });
  // The new chat is made in the project of the source chat. The prompt below carries the whole
  // plan, since the new thread starts with a clear context.
  const chat = hub.chatManager.createInProject(project.id);
  if (!chat) {
    addError(hub, source, 'Implementation thread could not be created.');
    return;
  }
  hub.messageSender.sendContentToChat(
    buildNewThreadImplementationPrompt(item.planText),
    chat,
    false,
    [],
    AS_PLAN,
  );
}

/**
 * Sends no approval and leaves the item's status alone, so the review still counts as pending. The
 * flag lasts until closeReview deletes it.
 */
function enterPlanProposeMode(hub: Hub, chat: Chat, item: PlanReviewItem): void {
  clearWorkingStateForChat(hub, chat);
  item.proposeInChat = true;
  persistChatMutation(hub, chat);
}
