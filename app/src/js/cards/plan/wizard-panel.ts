/** One question of the wizard. A choice changes the panel in place; another question gets another panel. */
import type { PlanQuestion, PlanQuestionOption } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import {
  createIndicator,
  createOptionText,
  createQuestionHeading,
  getOptionIndicatorSymbol,
  OTHER_OPTION,
} from './question-parts.ts';
import { choose, getDraft, isAnswerable, OTHER_OPTION_KEY, type WizardState } from './questions.ts';

export interface WizardActions {
  changed(): void;
  back(): void;
  forward(): void;
  cancel(): void;
}

function createSteps({ questions, currentIndex }: WizardState): HTMLElement {
  // Each step after the first brings the connector before it. At index 1 of three, the steps are
  // completed, active and upcoming, and only the first connector is done.
  const steps = questions.flatMap((_, index) => {
    const look = index < currentIndex ? 'is-completed' : index === currentIndex ? 'is-active' : 'is-upcoming';
    return [
      index > 0 && el('span', { class: index <= currentIndex ? 'qw-connector is-done' : 'qw-connector' }),
      el('span', { class: `qw-step ${look}` }, index + 1),
    ];
  });
  // With the role of an image, the row is announced as one phrase, such as "Question 2 of 3", and
  // not as loose numbers.
  const name = `Question ${currentIndex + 1} of ${questions.length}`;
  return el('div', { class: 'qw-steps', attrs: { role: 'img', 'aria-label': name } }, steps);
}

function createButton(look: string, text: string, click: () => void): HTMLButtonElement {
  return el('button', { class: look, type: 'button', on: { click } }, text);
}

export function renderComposerWizard(
  state: WizardState,
  question: PlanQuestion,
  actions: WizardActions,
): HTMLElement {
  // This is the object held in the state, not a copy. The handlers below edit it, and the actions
  // later read the same draft to store or submit it.
  const draft = getDraft(state, question);
  const isLast = state.currentIndex === state.questions.length - 1;
  const forward = createButton('btn primary qw-forward', isLast ? 'Submit Answers' : 'Next', actions.forward);
  const back = createButton('btn qw-back', 'Back', actions.back);
  // This is the lower bound for the index, as going back doesn't check it.
  back.disabled = state.currentIndex === 0;
  const cancel = createButton('icon-btn qw-cancel', '✕', actions.cancel);
  cancel.title = 'Cancel';
  cancel.setAttribute('aria-label', 'Cancel');
  const otherField = el('textarea', {
    class: 'input qw-other grows-with-text',
    rows: 1,
    placeholder: 'Type your answer...',
    value: draft.other,
    attrs: { 'aria-label': 'Your answer' },
    on: {
      input() {
        // The draft is updated first, because both calls after it read from it: one stores it, the
        // other decides whether forward is enabled.
        draft.other = otherField.value;
        actions.changed();
        refresh();
      },
    },
  });

  function createRow(option: PlanQuestionOption, value: string) {
    const indicator = createIndicator(question.multiSelect);
    // Choosing changes the draft, which is then stored and drawn. Focus comes last, since the text
    // field stays hidden until refresh shows it, and a hidden field can't take focus.
    const click = () => {
      choose(draft, value, question.multiSelect);
      actions.changed();
      refresh();
      // With several choices allowed, a click may also take the free text option away. The field
      // is hidden then, and focus stays on the button.
      if (option === OTHER_OPTION && !otherField.hidden) otherField.focus();
    };
    const button = el(
      'button',
      { class: 'qw-option-main', type: 'button', on: { click } },
      indicator,
      createOptionText(option),
    );
    // There is one text field for the whole panel, and only the row of the free text option
    // contains it.
    const row = el('div', { class: 'qw-option' }, button, option === OTHER_OPTION && otherField);
    return { value, row, button, indicator };
  }
  // The free text row comes after the agent's options and goes by a key of its own, not by its
  // label.
  const rows = [
    ...question.options.map((option) => createRow(option, option.label)),
    createRow(OTHER_OPTION, OTHER_OPTION_KEY),
  ];

  // Derives every visible state from the draft, so no handler has to know what else its change
  // affects. The elements are kept, and with them the focus and the cursor in the text field.
  function refresh(): void {
    for (const { value, row, button, indicator } of rows) {
      const isChosen = draft.selected.includes(value);
      row.classList.toggle('is-chosen', isChosen);
      button.setAttribute('aria-pressed', String(isChosen));
      indicator.textContent = getOptionIndicatorSymbol(question.multiSelect, isChosen);
    }
    otherField.hidden = !draft.selected.includes(OTHER_OPTION_KEY);
    // This is what holds back an incomplete answer: forward in the wizard saves the draft without
    // checking it.
    forward.disabled = !isAnswerable(draft);
  }
  // The rows are created without any chosen state, so this first call shows a restored draft and
  // sets the forward button.
  refresh();

  return el(
    'section',
    { class: 'composer plan-panel qw-wizard', tabIndex: -1, attrs: { 'aria-label': question.question } },
    el(
      'div',
      { class: 'qw-body' },
      createQuestionHeading(question),
      rows.map(({ row }) => row),
    ),
    el('footer', { class: 'qw-footer' }, back, forward),
    // Last for the keyboard, so that Tab and Enter don't throw the questions away.
    el('header', { class: 'qw-header' }, createSteps(state), cancel),
  );
}
