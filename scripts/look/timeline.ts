/** Turns played from a script, for what the helper's own agent seldom brings about. */
import type { TurnScript } from '../../peers/helper/switches.ts';
import { hint, say, think } from '../../test/turn-steps.ts';
import type { FeatureLook } from '../look-feature.ts';

const edit = (path: string, scriptType: string) => ({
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
  },
});

const COMMAND = `for _, part in workspace.Stages:GetDescendants() do
	if part.Name == "Pad" then print(part:GetFullName()) end
end`;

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

const LONG_NAME = `game.StarterPlayer.StarterPlayerScripts.${'LanternBridgeRopeController'.repeat(5)}`;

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

const note = (state: string, text: string) => ({
  send: { type: 'script_save_notice', content: JSON.stringify({ state, text }) },
});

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
      { send: { type: 'thinking', content: { item_id: 'next', text: 'Two feet count as two touches.' } } },
      { until: 'stop' },
    ],
  },
  { prompt: 'Sum up', steps: [say(LONG_ANSWER)] },
  {
    prompt: 'that fails',
    steps: [...work, { end: { type: 'error', error: 'Claude Code exited before it could answer.' } }],
  },
];

export const look: FeatureLook = {
  start: { switches: { turns } },
  states: {
    async turn(run) {
      await run.ask('Stage 7 has to remember its checkpoint');
      await run.waitForText('GemBurst');
    },
    /** Everything that has no end, with the finished work open. */
    async 'long-texts'(run) {
      await run.ask('Use the longest names that anyone has ever given to a script');
      await run.waitForText('What changed');
      await run.waitForTurn('over');
      await run.page.click('.turn-work-header');
    },
    async 'steps-and-notes'(run) {
      await run.ask('Build the shop');
      await run.waitForText('Creating');
      await run.page.waitForSelector('.message-blender-group [data-shown="2"]');
    },
    /** A thought and a command opened, and a thought that still grows. */
    async 'steps-open'(run) {
      await run.ask('Think about the respawn');
      await run.waitForText('Two feet');
      await run.click('.thinking-header');
      await run.click('.status-command');
    },
    async 'long-answer'(run) {
      await run.ask('Sum up what changed');
      await run.waitForText('What changed');
      await run.waitForTurn('over');
    },
    async error(run) {
      await run.ask('Try something that fails');
      await run.page.waitForSelector('.error-card');
    },
  },
};
