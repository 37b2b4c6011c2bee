/*
 * Shows the cards of plan mode: the wizard with its questions, the review of a plan, and both
 * after a decision. Each state hands openPlanChat a list of timeline items, so no turn has to be
 * played to get there. The items come from the questions and review builders, with only the
 * differing fields passed in, and a few states then click or type in the card.
 */
import { openPlanChat, QUESTIONS, questions, review } from '../../test/plan-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * The sentence is repeated three times to make it long, and its tag shows whether the text is
 * drawn as text and not as markup.
 */
const LONG = 'a lantern bridge that <b>sways</b> whenever somebody steps on it, '.repeat(3);
/**
 * Answers are found by the full text of the question. One carries a note in brackets, and the
 * other joins two choices with a comma.
 */
const ANSWERS = {
  'What should the daily chest give?': 'A pet egg [Note: rare ones only on Sundays]',
  'Where should players see that it is ready?': 'In the HUD, On the chest',
};

export const look: FeatureLook = {
  states: {
    async 'plan-wizard'(run) {
      await openPlanChat(run, [{ type: 'plan_enter', status: 'approved' }, questions()]);
      await run.click('.qw-option-main');
    },
    async 'plan-wizard-other'(run) {
      // The index counts from 0, so 1 opens the second question.
      await openPlanChat(run, [questions({ currentIndex: 1 })]);
      await run.click('.qw-option-main');
      await run.click('.qw-option:last-child button');
      // The keys go to whatever has the focus, so the last option must be clicked first to open
      // its text field.
      await run.page.keyboard.type('A sound when they join');
    },
    'plan-wizard-long'(run) {
      // Each label is a digit and 120 letters, 121 characters without a space, so a line can't be
      // broken between words.
      const options = [1, 2, 3, 4, 5].map((n) => ({ label: `${n}${'x'.repeat(120)}`, description: LONG }));
      const long = { header: 'A header that is too long', question: LONG, options };
      // The long question comes first, then the usual ones, and last an empty object that has
      // neither header, text nor options.
      return openPlanChat(run, [questions({ questions: [long, ...QUESTIONS, {}] })]);
    },
    'plan-review': (run) => openPlanChat(run, [review()]),
    async 'plan-propose'(run) {
      await openPlanChat(run, [review()]);
      // The last choice of the card is taken, and the state ends with it open and nothing sent.
      await run.click('.plan-choice:last-child');
    },
    'plan-decided': (run) =>
      openPlanChat(run, [
        { type: 'plan_enter', status: 'superseded' },
        { type: 'plan_enter', status: 'skipped' },
        questions({ status: 'answered', answers: ANSWERS }),
        questions({ status: 'cancelled' }),
        review({ status: 'superseded' }),
        review({ status: 'rejected', collapsed: false, planText: '', feedback: 'Weekly, not daily.' }),
        review({ status: 'approved' }),
      ]),
    /** What either way of carrying out a plan leaves in its chat. */
    'plan-started': (run) =>
      openPlanChat(run, [
        { type: 'assistant', content: 'Exited plan mode. Plan ready for review.' },
        {
          type: 'raw_html',
          subtype: 'plan_notice',
          html: '<strong>Plan implementation started in new chat.</strong>',
        },
        { type: 'user', bubbleVariant: 'plan', content: 'Implement the plan.' },
      ]),
    'plan-read-only': (run) => openPlanChat(run, [questions({ status: 'expired', answers: ANSWERS })]),
  },
};
