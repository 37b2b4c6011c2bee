/** Takes the user through a pending set of questions. Its progress is kept in the item, and so outlasts a restart. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { AskQuestionItem, Chat, PlanQuestion } from '../../core/records.ts';
import { persistChatMutation, sendToServer } from './decisions.ts';
import { findPending } from './plan-state.ts';
import { getDraft, saveWizardAnswer, type WizardState } from './questions.ts';
import type { WizardActions } from './wizard-panel.ts';

export function createWizardActions(hub: Hub, state: WizardState, question: PlanQuestion): WizardActions {
  // Doesn't check the range itself. The Back button is disabled at the first question, and forward
  // moves on only when another question follows.
  function move(step: -1 | 1): void {
    state.currentIndex += step;
    syncWizardStateToTimeline(hub, state);
    hub.planModeManager.syncComposerDock();
  }
  return {
    changed: () => syncWizardStateToTimeline(hub, state),
    back: () => move(-1),
    forward() {
      // Saved before the move, so that the sync inside move stores this answer along with the new
      // index.
      saveWizardAnswer(state, question, getDraft(state, question));
      // With three questions, indexes 0 and 1 move on and index 2 submits.
      if (state.currentIndex < state.questions.length - 1) move(1);
      else submitWizard(hub, state);
    },
    cancel: () => cancelWizard(hub, state),
  };
}

/**
 * Looks only among pending items and takes the newest with this tool use id. Once the item is
 * answered or cancelled it is no longer found, so a late sync can't overwrite the outcome.
 */
function findItem(chat: Chat, { toolUseId }: WizardState): AskQuestionItem | undefined {
  return findPending(chat, 'ask_question').findLast((item) => readText(item.toolUseId) === toolUseId);
}

/**
 * The item holds plain objects where the wizard holds maps. Object.fromEntries defines each key as
 * an own property, so a question with the text "__proto__" survives the trip.
 */
function copyAnswers({ answers, answerSummary }: WizardState) {
  return { answers: Object.fromEntries(answers), answerSummary: Object.fromEntries(answerSummary) };
}

function syncWizardStateToTimeline(hub: Hub, state: WizardState): void {
  const chat = hub.store.getChatById(state.sessionId);
  const item = chat && findItem(chat, state);
  if (!chat || !item) return;
  const { questions, currentIndex } = state;
  // The wizard goes on editing its drafts in place. Without the deep copy, the stored item would
  // share those objects and change outside of a sync.
  const draft = Object.fromEntries(structuredClone(state.drafts));
  Object.assign(item, { questions, currentIndex, draft }, copyAnswers(state));
  hub.saveChat(chat);
}

function submitWizard(hub: Hub, state: WizardState): void {
  // Goes over all questions again, so each has an entry in both maps. One without a draft gets an
  // empty answer.
  for (const question of state.questions) saveWizardAnswer(state, question, getDraft(state, question));
  closeWizard(hub, state, { ...copyAnswers(state), status: 'answered', submittedAt: Date.now() });
}

function cancelWizard(hub: Hub, state: WizardState): void {
  closeWizard(hub, state, { answers: {}, answerSummary: {}, status: 'cancelled' });
}

type Outcome = Pick<AskQuestionItem, 'answers' | 'answerSummary' | 'status' | 'submittedAt'>;

/** Empty when the questions were cancelled. */
function describeAnswers({ questions }: WizardState, { status, answers }: Outcome): string {
  if (status !== 'answered') return '';
  const given = new Map(Object.entries(answers));
  // Gives lines such as "- Which map? → Forest". A question without an answer keeps its line, with
  // nothing after the arrow.
  const lines = questions.map(({ question }) => `- ${question} → ${given.get(question) ?? ''}`);
  return ['My answers to your questions:', '', ...lines].join('\n');
}

function closeWizard(hub: Hub, state: WizardState, outcome: Outcome): void {
  const { sessionId, toolUseId, questions } = state;
  const chat = hub.store.getChatById(sessionId);
  const frame = { session_id: sessionId, tool_use_id: toolUseId, answers: outcome.answers };
  // The answer has to be sent before anything is recorded. If the chat is gone or sending fails,
  // the item stays pending with its draft.
  if (
    !chat ||
    !sendToServer(hub, { type: 'ask_user_answer', ...frame }, chat, describeAnswers(state, outcome))
  )
    return;
  // The progress is reset because a closed item needs none. The outcome comes last and supplies
  // the answers, the summary and the status.
  const closed = { questions, draft: {}, currentIndex: 0, ...outcome };
  const item = findItem(chat, state);
  // If no pending item matches any more, the outcome is added to the timeline as an item of its
  // own, already closed.
  if (item) Object.assign(item, closed);
  else hub.addToTimeline({ type: 'ask_question', sessionId, toolUseId, ...closed }, chat);
  persistChatMutation(hub, chat);
}
