/** What a chat's plan items and its planning state make of the events of a turn. Each rule tells whether it changed any. */
import { isRecord, readTrimmedText } from '../../core/outside-values.ts';
import type {
  AskQuestionItem,
  Chat,
  PlanEnterItem,
  PlanModeState,
  PlanReviewItem,
  TimelineItem,
} from '../../core/records.ts';

/**
 * These texts are state as well as labels: applyTurnEnd compares the stored statusText with
 * PHASE.complete, and setPlanning reports a change when the text differs.
 */
export const PHASE = {
  researching: 'Planning - Researching',
  awaitingAnswers: 'Planning - Awaiting your answers',
  complete: 'Planning - Complete',
  skipped: 'Planning skipped',
  approved: 'Planning complete',
} as const;

/**
 * Matches anywhere in a reply and in any case, so "It Timed Out." counts. applyReply uses it to
 * retire questions even while the agent works.
 */
const DISMISSAL = /dismissed|timed out|timeout/i;

type PlanItem = AskQuestionItem | PlanEnterItem | PlanReviewItem;
/**
 * Picks the item type that belongs to a literal, so findPending(chat, 'plan_review') gives
 * PlanReviewItem[] without a cast.
 */
type OfType<Type> = Extract<PlanItem, { type: Type }>;

/** Oldest first. */
export function findPending<Type extends PlanItem['type']>(chat: Chat, type: Type): OfType<Type>[] {
  const isPending = (item: TimelineItem): item is OfType<Type> =>
    item.type === type && 'status' in item && item.status === 'pending';
  // A chat without a timeline gives an empty list. The array is new but the items are the chat's
  // own, so setting a status on them changes the chat.
  return chat.timeline?.filter(isPending) ?? [];
}

function hasPending(chat: Chat, ...types: PlanItem['type'][]): boolean {
  return types.some((type) => findPending(chat, type).length > 0);
}

/**
 * Mends a stored state in place and returns the chat's own object, not a copy. Callers may
 * therefore write to it directly, as setPlanning does.
 */
export function ensureChatPlanState(chat: Chat): PlanModeState {
  if (!isRecord(chat.planModeState)) chat.planModeState = { active: false, statusText: PHASE.researching };
  const state = chat.planModeState;
  if (typeof state.active !== 'boolean') state.active = false;
  if (!readTrimmedText(state.statusText)) state.statusText = PHASE.researching;
  return state;
}

export function setPlanning(chat: Chat, active: boolean, statusText: string): boolean {
  const state = ensureChatPlanState(chat);
  // Compared before the assignment, as afterwards the two would always be equal.
  const changed = state.active !== active || state.statusText !== statusText;
  Object.assign(state, { active, statusText });
  return changed;
}

export function isPlanning(chat: Chat): boolean {
  return chat.planModeState?.active === true;
}

export function endPlanning(chat: Chat): boolean {
  return setPlanning(chat, false, PHASE.complete);
}

/** Planning goes on while the agent works or the user owes it an answer. */
export function isPlanningUnderWay(chat: Chat, isProcessing: boolean): boolean {
  return isPlanning(chat) && (isProcessing || hasPending(chat, 'ask_question', 'plan_review'));
}

/**
 * Every way of closing a review comes through here, so that no closed item keeps the flag that
 * enterPlanProposeMode sets.
 */
export function closeReview(item: PlanReviewItem, status: PlanReviewItem['status']): void {
  item.status = status;
  item.collapsed = true;
  delete item.proposeInChat;
}

function supersede(items: PlanItem[]): boolean {
  for (const item of items) {
    if (item.type === 'plan_review') closeReview(item, 'superseded');
    else item.status = 'superseded';
  }
  return items.length > 0;
}

export function applyTurnEnd(chat: Chat, reason: 'done' | 'stopped' | 'error'): boolean {
  const questions = findPending(chat, 'ask_question');
  // A finished turn with open questions keeps planning active. "Planning - Complete" becomes
  // "Planning - Awaiting your answers", while any other text, such as "Planning - Researching",
  // stays.
  if (reason === 'done' && questions.length > 0) {
    const { statusText } = ensureChatPlanState(chat);
    return setPlanning(chat, true, statusText === PHASE.complete ? PHASE.awaitingAnswers : statusText);
  }
  const retired = supersede(questions);
  const isOver = isPlanning(chat) && !hasPending(chat, 'plan_review');
  // endPlanning must stand before retired. The other way round, a retired question would
  // short-circuit the expression and leave planning active.
  return (isOver && endPlanning(chat)) || retired;
}

export function applyReply(chat: Chat, text: string, isProcessing: boolean): boolean {
  const { active } = ensureChatPlanState(chat);
  // Questions have to be retired before the next line counts what is pending. With one open
  // question and an idle agent, it is superseded here, nothing is left pending, and planning can
  // end in the same call.
  const retired = (!isProcessing || DISMISSAL.test(text)) && supersede(findPending(chat, 'ask_question'));
  const isOver = active && !isProcessing && !hasPending(chat, 'plan_enter', 'plan_review', 'ask_question');
  return (isOver && endPlanning(chat)) || retired;
}

/** The helper waits for no decision on a plan. Questions stay: they are calls of their own. */
export function applyDesync(chat: Chat): boolean {
  // Both lists are gathered into one call, so a pending entry can't keep a pending review from
  // being superseded.
  const retired = supersede([...findPending(chat, 'plan_enter'), ...findPending(chat, 'plan_review')]);
  return endPlanning(chat) || retired;
}
