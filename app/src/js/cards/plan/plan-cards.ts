/** The plan items that stand in the timeline. What still waits for the user is decided in the composer's dock. */
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { readText, readTrimmedText } from '../../core/outside-values.ts';
import type {
  AskQuestionItem,
  PlanEnterItem,
  PlanQuestion,
  PlanQuestionOption,
  PlanReviewItem,
} from '../../core/records.ts';
import { enhanceMessageLinks } from '../../timeline/list/links.ts';
import { findTagged, messageList } from '../../timeline/list/message-list.ts';
import { drawMessage } from '../../timeline/message-formatter.ts';
import { type Child, el } from '../../ui/dom.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { persistChatMutation, respondToPlanEnter } from './decisions.ts';
import { EMPTY_PLAN } from './plan-review.ts';
import { createIndicator, createOptionText, createQuestionHeading, OTHER_OPTION } from './question-parts.ts';
import { getQuestionAnswerSummary, hasOption, normalizeQuestions } from './questions.ts';

/**
 * The id in the dataset is what `togglePlan` finds the card by after a redraw.
 */
function createCard(item: { id: string }, look: string, ...children: Child[]): HTMLElement {
  return el('section', { class: `card plan-card ${look}`, dataset: { timelineItemId: item.id } }, children);
}

function createButton(look: string, text: string, click: () => void, disabled = false): HTMLElement {
  return el('button', { class: `btn small ${look}`, type: 'button', disabled, on: { click } }, text);
}

/**
 * Any status other than approved or skipped leaves the banner open. A superseded request, for
 * example, still has its two buttons and can be answered.
 */
export function renderPlanEnter(hub: Hub, item: PlanEnterItem): HTMLElement {
  const isDecided = item.status === 'approved' || item.status === 'skipped';
  const text = isDecided
    ? `Planning ${item.status}.`
    : 'Claude wants to research and plan before making changes.';
  // A branch holds copies that still name the chat that they came from.
  const isCopy = !isOnScreen(hub, item.sessionId);
  return createCard(
    item,
    `plan-banner ${isDecided ? 'is-finished' : 'is-open'}`,
    el('span', { class: isDecided ? 'badge' : 'badge brass' }, 'PLAN MODE'),
    el('span', { class: 'plan-banner-text' }, text),
    !isDecided &&
      el(
        'span',
        { class: 'plan-banner-actions' },
        createButton('primary', 'Allow Planning', () => respondToPlanEnter(hub, item, 'approve'), isCopy),
        createButton('', 'Skip', () => respondToPlanEnter(hub, item, 'reject'), isCopy),
      ),
  );
}

/**
 * Expects a review that is no longer pending, since `renderPlanReview` handles that case first.
 * Whatever isn't approved, superseded or cancelled reads as a requested revision.
 */
function describeOutcome(status: PlanReviewItem['status']): { look: string; sign: IconName; text: string } {
  if (status === 'approved') return { look: 'is-approved', sign: 'check', text: 'Plan approved' };
  if (status === 'superseded' || status === 'cancelled') {
    return { look: 'is-finished', sign: 'minus', text: 'Plan review is no longer active' };
  }
  return { look: 'is-rejected', sign: 'undo-2', text: 'Plan revision requested' };
}

function createPlanText(hub: Hub, { planText }: PlanReviewItem): HTMLElement {
  // The trimmed text just decides whether there is a plan at all. A plan of nothing but spaces
  // shows the placeholder, while a real one is drawn with its own whitespace.
  const markdown = readTrimmedText(planText) ? planText : EMPTY_PLAN;
  const plan = el('div', { class: 'plan-text md' }, drawMessage(markdown));
  enhanceMessageLinks(hub, plan);
  return plan;
}

function createReviewHead(title: string, ...rest: Child[]): HTMLElement {
  return el(
    'header',
    { class: 'card-head' },
    icon('file-text', { size: 14 }),
    el('span', { class: 'card-title' }, title),
    rest,
  );
}

/**
 * A pending review shows its whole plan and no buttons, because the dock holds the choices. A
 * decided one shrinks to its outcome and a toggle, and adds the plan and the feedback when it is
 * opened.
 */
export function renderPlanReview(hub: Hub, item: PlanReviewItem): HTMLElement {
  if (item.status === 'pending') {
    const head = createReviewHead('Plan Ready For Review');
    return createCard(item, 'plan-review is-open', head, createPlanText(hub, item));
  }
  const { look, sign, text } = describeOutcome(item.status);
  // An item without `collapsed` counts as closed, so a plan folds up once it is decided, until the
  // reader opens it.
  const isExpanded = item.collapsed === false;
  const toggle = createButton('plan-toggle', isExpanded ? 'Hide Plan' : 'Review Plan', () =>
    togglePlan(hub, item),
  );
  toggle.setAttribute('aria-expanded', String(isExpanded));
  const feedback = readText(item.feedback);
  return createCard(
    item,
    `plan-review ${look}`,
    createReviewHead(
      'Plan Review',
      el('span', { class: 'plan-outcome' }, icon(sign, { size: 14 }), text),
      el('span', { class: 'card-tools' }, toggle),
    ),
    isExpanded && createPlanText(hub, item),
    isExpanded && feedback && el('p', { class: 'plan-feedback' }, `Feedback: ${feedback}`),
  );
}

/** The reader keeps their place, and the keyboard its button. */
function togglePlan(hub: Hub, item: PlanReviewItem): void {
  // The active chat is changed and not the one that `item.sessionId` names: in a branch the item
  // is a copy that names another chat, and it must open there all the same.
  const chat = hub.store.getActiveChat();
  const list = messageList();
  if (!chat || !list) return;
  // Turns undefined into false, which opens the plan, then false into true, which closes it, and
  // true into false again.
  item.collapsed = item.collapsed === false;
  persistChatMutation(hub, chat, { scrollToBottom: false });
  // The redraw may have replaced the card and the button that was pressed, so both are looked up
  // again by the item's id. Without this the focus could be lost with the old button.
  const card = findTagged(list, 'data-timeline-item-id', item.id);
  card?.querySelector<HTMLElement>('.plan-toggle')?.focus({ preventScroll: true });
}

/**
 * Shows the questions with their answers for reading, with no handlers of its own. If normalizing
 * leaves no question, as with damaged data, a short notice takes the place of the blocks.
 */
export function renderAskQuestion(item: AskQuestionItem): HTMLElement {
  const blocks = normalizeQuestions(item.questions).map((question) =>
    createReadonlyQuestionBlock(item, question),
  );
  if (blocks.length > 0) return createCard(item, 'qw-readonly', ...blocks);
  return createCard(item, 'plan-banner is-finished', 'Question prompt received with no options.');
}

/**
 * An empty value is returned as it is, so no field is made for it. The text area is read-only and
 * not disabled, so its text can still be focused and copied.
 */
function createReadonlyText(name: string, value: string): Child {
  return (
    value && el('textarea', { class: 'input', rows: 2, readOnly: true, value, attrs: { 'aria-label': name } })
  );
}

/**
 * The options of the question come first, then the one for an answer in the user's own words, then
 * the note. The marks come from the stored answers, so nothing can be changed here.
 */
function createReadonlyQuestionBlock(item: AskQuestionItem, question: PlanQuestion): HTMLElement {
  const { selectedOptions, otherText, note } = getQuestionAnswerSummary(item, question);
  const createOption = (option: PlanQuestionOption, chosen: boolean, field?: Child) =>
    el(
      'div',
      { class: chosen ? 'qw-option is-chosen' : 'qw-option' },
      el(
        'div',
        { class: 'qw-option-main' },
        createIndicator(question.multiSelect, chosen),
        createOptionText(option),
        chosen && el('span', { class: 'badge brass' }, 'OK'),
      ),
      field,
    );
  // Text that equals the label of an option doesn't count as an answer of one's own. With the
  // options A and B, `mine` marks the last row, while `A` doesn't.
  const isOtherChosen = otherText !== '' && !hasOption(question, otherText);
  return el(
    'div',
    { class: 'qw-block' },
    createQuestionHeading(question),
    question.options.map((option) => createOption(option, selectedOptions.includes(option.label))),
    createOption(OTHER_OPTION, isOtherChosen, createReadonlyText('Other answer', otherText)),
    createReadonlyText('Note', note),
  );
}
