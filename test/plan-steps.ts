/** Chats with plan items, which nothing in the application makes any more. */
import type { AppRun } from './app-kit.ts';
import { CLAUDE } from './error-steps.ts';

const PLAN = `## Daily chest

1. Add \`DailyChest\` to **ServerScriptService**, with the last claim kept in the player's profile.
2. Put a chest beside the spawn and open it with a proximity prompt.
3. Show the time until the next reward in the HUD.
`;

export const QUESTIONS = [
  {
    header: 'Reward',
    question: 'What should the daily chest give?',
    options: [
      { label: 'Gems', description: 'Between 20 and 50, more for each day in a row' },
      { label: 'A trail', description: 'One of seven, so that a week completes the set' },
      { label: 'A stage skip', description: '' },
    ],
    multiSelect: false,
  },
  {
    header: 'Reminders',
    question: 'Where should players see that it is ready?',
    options: [
      { label: 'In the HUD', description: 'A small badge beside the gem counter' },
      { label: 'On the chest', description: 'It glows and rattles' },
    ],
    multiSelect: true,
  },
];

export const review = (fields: object = {}) => ({
  type: 'plan_review',
  status: 'pending',
  planText: PLAN,
  ...fields,
});

export const questions = (fields: object = {}) => ({
  type: 'ask_question',
  status: 'pending',
  toolUseId: 'call-1',
  questions: QUESTIONS,
  ...fields,
});

/** Opens a new chat in which the items follow a prompt. */
export async function openPlanChat(run: AppRun, items: object[], selection = CLAUDE): Promise<void> {
  await run.newChat();
  await run.page.evaluate(`{
    app.setUseQuorvexCredits(${selection.useQuorvexCredits});
    app.updateModelSelection(${JSON.stringify(selection)});
    const chat = app.activeChat;
    chat.title = 'Daily chest';
    chat.planModeState = { active: true, statusText: 'Planning - Researching' };
    app.addToTimeline({ type: 'user', content: 'Plan a daily chest' }, chat);
    for (const item of ${JSON.stringify(items)}) app.addToTimeline({ sessionId: chat.id, ...item }, chat);
    app.renderMessages();
  }`);
}
