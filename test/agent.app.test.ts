/** The helper's agent works on a game through the application's own shell, without the rest of the application. */
import { on, once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import WebSocket from 'ws';
import type { InboundFrame, OutboundUserMessage } from '../app/src/js/protocol/frames.ts';
import { QuorvexHarness } from '../app/src/js/quorvex-harness/index.ts';
import { runner } from '../app/src/js/quorvex-harness/runner-bundle.ts';
import { type RunningHelper, startHelper } from '../peers/helper/helper.ts';

let userData = '';
let helper: RunningHelper;

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-agent-'));
  const switches = () => ({ pace: 0 });
  helper = await startHelper({ port: 0, userData, edgeUrl: '', allowedOrigins: [], switches });
});

afterEach(async () => {
  await helper.close();
  await rm(userData, { recursive: true, force: true, maxRetries: 5 });
});

/** Runs one turn and gives all its frames but those of the shell. */
async function runTurn(
  prompt: string,
  fields: Partial<OutboundUserMessage> = {},
  steer = '',
): Promise<InboundFrame[]> {
  const socket = new WebSocket(`ws://localhost:${helper.port}/ws`, [
    'quorvex.v1',
    `quorvex.auth.${helper.token}`,
  ]);
  await once(socket, 'open');
  const send = (frame: object | string) => {
    socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
    return true;
  };
  const wsManager = { ws: null, state: 'open', connect() {}, send, showErrorModal() {} } as const;
  const harness = new QuorvexHarness({ wsManager }, async () => runner);
  const frames: InboundFrame[] = [];
  const turn: OutboundUserMessage = {
    prompt,
    session_id: 'chat-1',
    provider: 'codex',
    api_key: '',
    model: 'gpt-6.1-sol',
    reasoning_level: 'high',
    message_index: 1,
    auto_playtest: false,
    use_quorvex_credits: false,
    bring_your_own_ai_subscription: true,
    has_history: false,
    client_sent_at_ms: 42,
    ...fields,
  };
  send(turn);
  for await (const [data] of on(socket, 'message')) {
    const frame: InboundFrame = JSON.parse(String(data));
    if (harness.handleMessage(frame) || harness.handleFSResponse(frame)) continue;
    if (steer && frames.length === 0) send({ type: 'steer', session_id: 'chat-1', prompt: steer });
    frames.push(frame);
    if (frame.type === 'done' || frame.type === 'error') break;
  }
  socket.close();
  return frames;
}

const diffsOf = (frames: InboundFrame[]) =>
  frames.flatMap((frame) => (frame.type === 'script_diff' ? [frame] : []));

test('a coin counter lands in the game, and each edit is reported as it was made', async () => {
  const frames = await runTurn('Add a blue coin counter', { message_index: 4 });
  const diffs = diffsOf(frames);
  expect(diffs.map(({ path, chatMessageIndex }) => [path, chatMessageIndex])).toEqual([
    ['game.ServerScriptService.Leaderstats', 3],
    ['game.StarterGui.CoinCounter', 3],
  ]);
  const file = join(userData, 'studio-game', 'StarterGui', 'CoinCounter.client.luau');
  expect(diffs[1]).toMatchObject({ originalContent: '', editedContent: await readFile(file, 'utf8') });
  expect(frames.at(-1)).toMatchObject({ type: 'done', codex_thread_id: expect.any(String) });
  expect(frames.at(-2)).toMatchObject({ type: 'quorvex_actions_cost', cost: 2 });
});

test('the bug in the checkpoints is found and mended once', async () => {
  const [diff] = diffsOf(await runTurn('Players respawn at the start, fix it'));
  expect(diff?.diff.filter(({ type }) => type !== 'context')).toEqual([
    { type: 'removed', lineNum: 28, content: expect.stringContaining('pads[1]') },
    { type: 'added', lineNum: 28, content: expect.stringContaining('pads[stage]') },
  ]);
  expect(diffsOf(await runTurn('Players respawn at the start, fix it'))).toEqual([]);
});

test('after a playtest the agent still closes with what it has changed', async () => {
  const frames = await runTurn('Make sprinting faster', { auto_playtest: true });
  const last = frames.findLast(({ type }) => type === 'agent_text' || type === 'playtest_event');
  expect(last).toMatchObject({ content: expect.stringMatching(/Sprinting is faster now.*played/) });
});

test('ideas are listed again after their list was taken back', async () => {
  await runTurn('Build a castle');
  const list = join(userData, 'studio-game', 'ServerScriptService', 'Ideas.luau');
  await writeFile(list, '');
  await runTurn('Build a moat');
  expect(await readFile(list, 'utf8')).toMatch(/return \{\n\t"Build a moat",\n\}\n$/);
});

test('a steer is worked in', async () => {
  const diffs = diffsOf(await runTurn('Add a coin counter', {}, 'make it purple'));
  expect(diffs.at(-1)?.editedContent).toContain('Colour: purple');
  const [, speed] = diffsOf(await runTurn('Fix the respawn', {}, 'and make sprinting faster'));
  expect(speed?.path).toBe('game.ReplicatedStorage.GameConfig');
});
