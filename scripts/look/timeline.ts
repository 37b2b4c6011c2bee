/** Turns played from a script, for what the helper's own agent seldom brings about. */
import type { TurnScript } from '../../peers/helper/switches.ts';
import type { AppRun } from '../../test/app-kit.ts';
import { hint, say, think } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

/**
 * `fields` is spread last, so it can add to the message or replace a part of it: `{ diff: [] }`
 * leaves an edit without lines, `{ localPath }` adds a path. In the lines, a removed and an added
 * one may share a number, as 19 and 42 do, and the separator has none because it only parts two
 * distant places.
 */
const edit = (path: string, scriptType: string, fields = {}) => ({
  send: {
    type: 'script_diff',
    path,
    scriptType,
    originalContent: 'before',
    editedContent: 'after',
    chatMessageIndex: 0,
    diff: [
      { type: 'context', lineNum: 18, content: 'local function onTouched(player, stage)' },
      { type: 'removed', lineNum: 19, content: '\tplayer:SetAttribute("Stage", stage)' },
      { type: 'added', lineNum: 19, content: '\tlocal best = math.max(stage, Progress.get(player))' },
      { type: 'added', lineNum: 20, content: '\tProgress.set(player, best)' },
      { type: 'context', lineNum: 22, content: 'end' },
      { type: 'separator' },
      { type: 'removed', lineNum: 42, content: '\tplayer.RespawnLocation = pads[1]' },
      { type: 'added', lineNum: 42, content: '\tplayer.RespawnLocation = pads[Progress.get(player)]' },
    ],
    ...fields,
  },
});

/**
 * Goes into both the step that announces the command and the message with its output, so that the
 * two agree. The second line begins with a real tab.
 */
const COMMAND = `for _, part in workspace.Stages:GetDescendants() do
	if part.Name == "Pad" then print(part:GetFullName()) end
end`;

/**
 * The order counts: the "Think" turn picks steps by position. `slice(0, 1)` is the thought,
 * `slice(3, 6)` the sentence, the command and its output. A step put in between would shift them.
 */
const work = [
  think('**Where the spawn is set**\n\nThe first pad wins every time: `PlayerAdded` runs too early.'),
  hint('Searching', '"RespawnLocation" in game.ServerScriptService.Checkpoints'),
  hint('Reading L18-42', 'game.ServerScriptService.Checkpoints'),
  say('The stage is saved, but every join resets the spawn. I wait for the profile first.'),
  hint('Running Lua command', '', COMMAND),
  { send: { type: 'command_output', command: COMMAND, output: 'Workspace.Stages.Stage7.Pad' } },
  hint('Editing', 'game.ServerScriptService.Checkpoints'),
  edit('game.ServerScriptService.Checkpoints', 'Script'),
];

/**
 * 27 letters five times over, behind a path of 40 characters: 175 in all, without a space to break
 * at.
 */
const LONG_NAME = `game.StarterPlayer.StarterPlayerScripts.${'LanternBridgeRopeController'.repeat(5)}`;

/**
 * `finishTurn` waits for its heading, "What changed". The table and the line of code are wider
 * than a narrow column, and the long name comes last.
 */
const LONG_ANSWER = `## What changed

The **checkpoint** holds: after a fall and after a rejoin the player starts on the lantern bridge.

1. \`Progress.get\` waits for the profile
2. the pad is chosen after that
   - also for guests

> One thing is left: the burst plays twice when two players touch the pad together.

| Stage | Players | Falls per run | What players say about it in the survey |
|:--|--:|:-:|---|
| Lantern bridge | 1,204 | 3 | Too dark on phones, and the rope looks like a wall |
| Gem cave | 873 | 11 | *Fine* |

\`\`\`lua
local best = math.max(stage, Progress.get(player)) -- the stage that was reached last counts, not the one that was touched
\`\`\`

- [x] respawn
- [ ] gem burst

It is all in \`${LONG_NAME}\`.`;

/**
 * Holds forms that `LONG_ANSWER` lacks: a key, struck text, a link, a rule, a picture and JSON.
 * The heading "The pad" is what its state waits for.
 */
const GUIDE = `# Checkpoints

Press <kbd>F5</kbd> to try it, ~~twice~~ once, or read the [guide to spawns](https://docs.example/spawns).

---

### The pad

![The pad on the lantern bridge](file:///gone/pad.png)

\`\`\`json
{ "stage": 7, "saved": true }
\`\`\``;

/**
 * Messages with the same `id` belong to one thought, and `part` counts its parts from 0: "pads" is
 * sent with 0 and then with 1.
 */
const thought = (id: string, text: string, part = 0) => ({
  send: { type: 'thinking', content: { item_id: id, text, summary_index: part } },
});

/**
 * The content is JSON written out as a string, unlike that of a thought, which is sent as an
 * object.
 */
const note = (state: string, text: string) => ({
  send: { type: 'script_save_notice', content: JSON.stringify({ state, text }) },
});

/**
 * Each `prompt` is a piece of one question asked below, in the same case: "the shop" is part of
 * "Build the shop". A new question should contain just one of them. Turns that end in `until:
 * 'stop'` stay unfinished and show the page at work; the others run to their end.
 */
const turns: TurnScript[] = [
  {
    prompt: 'the shop',
    steps: [
      hint('Getting', 'the selection'),
      hint('Reading L1-80', LONG_NAME),
      hint('Running Python', '', 'bpy.ops.mesh.primitive_cube_add()'),
      hint('Checking Blender render'),
      say('I set the <title> of the shop from an Array<Object>, **as you asked**.'),
      note('saved', 'Saved 2 scripts to Studio.'),
      note(
        'unsaved',
        'Scripts were not saved: Studio closed before game.ServerScriptService.Shop was written.',
      ),
      {
        send: { type: 'skills_notice', content: JSON.stringify({ text: 'One skill could not be loaded.' }) },
      },
      {
        send: {
          type: 'claude_session_notice',
          content: { text: "Claude could not save this chat's history." },
        },
      },
      hint('Creating', LONG_NAME),
      { until: 'stop' },
    ],
  },
  {
    prompt: 'Stage 7',
    steps: [...work, hint('Editing', 'game.StarterPlayer.StarterPlayerScripts.GemBurst'), { until: 'stop' }],
  },
  {
    prompt: 'the longest names',
    steps: [...work, hint('Editing', LONG_NAME), edit(LONG_NAME, 'LocalScript'), say(LONG_ANSWER)],
  },
  {
    prompt: 'Think',
    steps: [
      ...work.slice(0, 1),
      ...work.slice(3, 6),
      thought('next', 'Two feet count as two touches.'),
      { until: 'stop' },
    ],
  },
  {
    prompt: 'Weigh',
    steps: [
      thought('pads', 'A pad could remember who touched it.'),
      thought('pads', 'That is lost when the server closes, so the profile has to hold it.', 1),
      hint('Running Python', '', 'import bpy\nbpy.ops.mesh.primitive_cube_add(size=2)'),
      thought('headline', '**Choosing where the stage is kept**'),
      { until: 'stop' },
    ],
  },
  {
    prompt: 'every script',
    steps: [
      edit('game.ReplicatedStorage.Progress', 'ModuleScript'),
      edit('src/client/GemBurst.client.luau', 'LocalScript', { localPath: '/game/GemBurst.client.luau' }),
      edit('game.ServerScriptService.Shop', 'Script', { diff: [] }),
      edit('game.ServerScriptService.Checkpoints', 'Script'),
      say('Four scripts have changed.'),
    ],
  },
  { prompt: 'a guide', steps: [say(GUIDE)] },
  { prompt: 'Sum up', steps: [say(LONG_ANSWER)] },
  {
    prompt: 'that fails',
    steps: [...work, { end: { type: 'error', error: 'Claude Code exited before it could answer.' } }],
  },
];

/**
 * Meant for turns without an `until: 'stop'` step, since one of those wouldn't be over by itself.
 * The answer alone isn't enough: its text can be on the page while the turn still runs.
 */
async function finishTurn(run: AppRun, prompt: string, answer: string): Promise<void> {
  await run.ask(prompt);
  await run.waitForText(answer);
  await run.waitForTurn('over');
}

/**
 * The `diffs` state has a `start` of its own and therefore names the turns again.
 */
export const look: FeatureLook = {
  start: { switches: { turns } },
  states: {
    async turn(run) {
      await run.ask('Stage 7 has to remember its checkpoint');
      // Stands only in the last step before the stop, so everything in `work` has been sent by
      // then.
      await run.waitForText('GemBurst');
    },
    /** Everything that has no end, with the finished work open. */
    async 'long-texts'(run) {
      await finishTurn(run, 'Use the longest names that anyone has ever given to a script', 'What changed');
      // The work is opened before the diff, whose toggle lies within it.
      await run.click('.turn-work-header');
      await run.click('.inline-diff-toggle');
      await run.page.$eval('.search-group-box', (steps) => steps.scrollIntoView({ block: 'start' }));
    },
    async 'steps-and-notes'(run) {
      await run.ask('Build the shop');
      await run.waitForText('Creating');
      // The script runs Python and checks a render one after the other, and the group has to count
      // both. The text "Creating" belongs to a later step and doesn't prove that.
      await run.page.waitForSelector('.message-blender-group [data-shown="2"]');
    },
    /** A thought and a command opened, and a thought that still grows. */
    async 'steps-open'(run) {
      await run.ask('Think about the respawn');
      // Part of the last thought, so the first thought and the command are there to be clicked.
      await run.waitForText('Two feet');
      await run.click('.thinking-header');
      await run.click('.status-command');
    },
    /** A thought in two parts, a step with a command, and a headline in place of "Thinking". */
    async thoughts(run) {
      await run.ask('Weigh where to keep the stage');
      // This headline is sent last, after both parts of the first thought and the command.
      await run.waitForText('Choosing where');
      await run.click('.thinking-header');
    },
    /** An older one, one of a project's file and one without lines, in the other colours for code. */
    diffs: {
      start: { switches: { turns } },
      async show(run) {
        // The colours are chosen and saved before the question, so the diffs are drawn with them
        // from the start.
        await run.click('#btn-settings');
        await run.click('[data-settings-section="appearance"]');
        await run.click('#diff-theme-cards [data-diff-theme="quorvex"]');
        await run.click('#btn-save-settings');
        await finishTurn(run, 'Mend every script', 'Four scripts');
        await run.click('.turn-work-header');
        // Passes over diffs that are collapsed, so the click falls on one that is open.
        await run.click('.inline-diff:not(.collapsed) .inline-diff-toggle');
      },
    },
    'long-answer': (run) => finishTurn(run, 'Sum up what changed', 'What changed'),
    /** The rest of Markdown, just copied. */
    async 'answer-copied'(run) {
      await finishTurn(run, 'Write a guide', 'The pad');
      await run.click('.assistant .message-meta-copy');
      // Any value of the attribute will do; it is there to show that the click has been dealt
      // with.
      await run.page.waitForSelector('.message-meta-copy[data-state]');
    },
    async error(run) {
      await run.ask('Try something that fails');
      // This turn ends in an error and has no closing answer, so the card is waited for in place
      // of `finishTurn`.
      await run.page.waitForSelector('.error-card');
    },
  },
};
