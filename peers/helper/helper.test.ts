/*
 * Drives a running helper over real HTTP and WebSocket connections on a free local port, with its
 * files in a temporary folder. The hooks give each test a new folder, fresh switches, an empty
 * problem list and a started helper, then close the helper and remove the folder. Address, token
 * and switches are read at the time of use, so a test may restart the helper or change its
 * behaviour midway. Assertions look at HTTP answers, at the frames a page has gathered, or at
 * files on disk.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import WebSocket from 'ws';
import { asNumber, asRecord, type Fields, parseJson } from '../shared/values.ts';
import { pictureFolder, type RunningHelper, startHelper } from './helper.ts';
import type { HelperSwitches } from './switches.ts';

/**
 * The single allowed origin of these tests. It is only sent as a header, so nothing has to answer
 * there.
 */
const APP = 'https://app.quorvex.example';
/**
 * Has no `type`: frames built on it run as a turn unless a test adds one. The stamp 42 differs
 * from those of the steers, 43 and 44, so an assertion can tell whose stamp came back.
 */
const TURN = { session_id: 'chat-1', provider: 'claude', message_index: 3, client_sent_at_ms: 42 };

let userData = '';
let helper: RunningHelper;
let switches: HelperSwitches;
let problems: string[];

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-helper-'));
  // A pace of 0 survives the `??` in the helper, so the setup routes do not wait their default 900
  // ms per step.
  switches = { pace: 0 };
  problems = [];
  await start();
});

afterEach(async () => {
  // The helper closes before its folder goes, so that the removal does not race with a server
  // still using it.
  await helper.close();
  await rm(userData, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * A test may call this again after a close. `userData` stays the same, so whatever the new helper
 * still knows came from the disk.
 */
async function start(): Promise<void> {
  helper = await startHelper({
    port: 0,
    userData,
    edgeUrl: '',
    allowedOrigins: [APP],
    // Passed as a function so that assigning a new object to `switches` also reaches the helper
    // that already runs.
    switches: () => switches,
    // With this listener a breach is collected; without one the helper would throw it.
    onProblem: (problem) => problems.push(problem),
  });
}

const address = (path: string) => `http://localhost:${helper.port}${path}`;
const token = () => ({ 'X-Quorvex-Local-Token': helper.token });

/**
 * Does not look at the status, so a 500 with a JSON body returns that body. It rejects when the
 * connection breaks or the body is not JSON.
 */
async function post(path: string, body: unknown): Promise<Fields> {
  const response = await fetch(address(path), {
    method: 'POST',
    headers: token(),
    body: JSON.stringify(body),
  });
  return asRecord(await response.json());
}

/** A page without a shell: it keeps what it receives. */
class Page {
  readonly frames: Fields[] = [];
  readonly #socket: WebSocket;

  /**
   * Listens before the socket has opened, so frames sent right after the handshake are kept too.
   */
  private constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.on('message', (data) => this.frames.push(asRecord(parseJson(data.toString()))));
  }

  /**
   * The defaults are evaluated at each call and so hold the current token. Passing `undefined` for
   * the protocols keeps them while setting an origin.
   */
  static async open(
    protocols = ['quorvex.v1', `quorvex.auth.${helper.token}`],
    origin?: string,
  ): Promise<Page> {
    const socket = new WebSocket(`ws://localhost:${helper.port}/ws`, protocols, { origin });
    const page = new Page(socket);
    // `once` rejects when the socket emits an error, so a refused handshake surfaces here, with
    // its status in the message.
    await once(socket, 'open');
    return page;
  }

  send(frame: Fields): void {
    this.#socket.send(JSON.stringify(frame));
  }

  /**
   * Counts from the first frame of the page, not from the call: `until('error', 2)` gives the
   * second error even if both have already come. If too few arrive, it waits until the test times
   * out.
   */
  async until(type: string, count = 1): Promise<Fields> {
    const found = () => this.frames.filter((frame) => frame.type === type);
    while (found().length < count) await once(this.#socket, 'message');
    return found()[count - 1] ?? {};
  }
}

test('the token outlives a restart, and only its owner can read it', async () => {
  const { token: before } = helper;
  expect(before).toMatch(/^[0-9a-f]{64}$/);
  // The mask drops the file type bits and leaves the permissions: read and write for the owner,
  // nothing for others.
  expect((await stat(join(userData, 'local-api-token-v1'))).mode & 0o777).toBe(0o600);
  await helper.close();
  await start();
  expect(helper.token).toBe(before);
});

test('without the token only the open routes answer', async () => {
  expect((await fetch(address('/health'))).status).toBe(200);
  const refused = await fetch(address('/storage/v1/load'), { method: 'POST', body: '{"kind":"manifest"}' });
  expect([refused.status, await refused.text()]).toEqual([401, '']);
  await expect(Page.open(['quorvex.v1'])).rejects.toThrow('401');
  // This token has the right form and length, so only its value can be the cause of the refusal.
  await expect(Page.open(['quorvex.v1', `quorvex.auth.${'0'.repeat(64)}`])).rejects.toThrow('401');
});

test('a page under another host name or origin gets nothing', async () => {
  // The connection still goes to localhost; only the Host header names another site, as when a
  // foreign name resolves to this machine.
  const [response] = await once(get(address('/health'), { headers: { Host: 'evil.example' } }), 'response');
  response.resume();
  expect(response.statusCode).toBe(403);

  const preflight = (origin: string) =>
    fetch(address('/open-script'), {
      method: 'OPTIONS',
      headers: { Origin: origin, 'Access-Control-Request-Private-Network': 'true' },
    });
  for (const origin of [APP, 'file://']) {
    const { headers } = await preflight(origin);
    expect(headers.get('Access-Control-Allow-Origin')).toBe(origin);
    expect(headers.get('Access-Control-Allow-Private-Network')).toBe('true');
  }
  // Every sandboxed frame of any web page has the origin `null`.
  for (const origin of ['https://evil.example', 'null']) {
    // The missing header is what makes a browser withhold the answer from the page.
    expect((await preflight(origin)).headers.get('Access-Control-Allow-Origin')).toBeNull();
    // The default protocols carry the valid token, so the origin alone causes this refusal.
    await expect(Page.open(undefined, origin)).rejects.toThrow('401');
  }
});

test('the picture route serves only what the agent has made', async () => {
  const folder = pictureFolder(userData);
  await mkdir(folder);
  await writeFile(join(folder, 'a.png'), 'picture');
  // Has the served extension but lies outside the folder, so it tests the folder check alone.
  await writeFile(join(userData, 'b.png'), 'private');
  const status = async (path: string) =>
    (await fetch(address(`/playtest-image?path=${encodeURIComponent(path)}`))).status;
  expect(await status(join(folder, 'a.png'))).toBe(200);
  // Written as a template because `join` would collapse the `..`. The text begins with the folder,
  // and only resolving it shows that it leads out.
  expect(await status(`${folder}/../b.png`)).toBe(403);
  expect(await status(join(userData, 'local-api-token-v1'))).toBe(403);
  // A missing file gets the same 403 as a forbidden one, so the answer does not reveal which it
  // was.
  expect(await status(join(folder, 'missing.png'))).toBe(403);
});

test('a turn ends once, with its own stamp, and leaves a transcript that only resolve opens', async () => {
  const page = await Page.open();
  page.send({ ...TURN, prompt: 'playtest it' });
  const done = await page.until('done');
  expect(done).toMatchObject({ session_id: 'chat-1', client_sent_at_ms: 42, has_history: true });
  expect(page.frames.filter(({ type }) => /^(done|stopped|error)$/.test(String(type)))).toHaveLength(1);
  // `toBe` compares identity: the ending frame must be the last one received so far.
  expect(page.frames.at(-1)).toBe(done);

  const filePath = join(userData, 'agent-sessions', 'claude', `${done.claude_session_id}.jsonl`);
  // Must run before the resolve below, which is what opens this path for reading.
  expect(await post('/chat-sync/read', { filePath })).toMatchObject({ success: false });
  const chat = { provider: 'claude', chatId: 'chat-1', claudeSessionId: done.claude_session_id };
  expect(await post('/chat-sync/resolve', chat)).toMatchObject({
    success: true,
    agent_chat_file: { filePath },
  });
  expect(await post('/chat-sync/read', { filePath })).toMatchObject({
    success: true,
    content: expect.stringMatching(/playtest it/),
  });
});

test('steers and stops reach the turn that they name', async () => {
  // The script holds the turn open until a stop, so the steers below find it running.
  switches = { turns: [{ steps: [{ until: 'stop' }] }] };
  const page = await Page.open();
  page.send({ ...TURN, prompt: 'wait' });
  page.send({
    type: 'steer',
    session_id: 'chat-1',
    prompt: 'more',
    request_id: 'steer-1',
    client_sent_at_ms: 43,
  });
  // No turn runs in `chat-2`, so this steer is turned away although the same page has a turn in
  // `chat-1`.
  page.send({
    type: 'steer',
    session_id: 'chat-2',
    prompt: 'more',
    request_id: 'steer-2',
    client_sent_at_ms: 44,
  });
  expect(await page.until('steer_accepted')).toMatchObject({ request_id: 'steer-1', client_sent_at_ms: 43 });
  expect(await page.until('steer_rejected')).toMatchObject({
    request_id: 'steer-2',
    queue_for_next_turn: true,
  });
  page.send({ type: 'stop', session_id: 'chat-1' });
  // The stamp is that of the turn, 42, not the 43 of the steer it accepted.
  expect(await page.until('stopped')).toMatchObject({ session_id: 'chat-1', client_sent_at_ms: 42 });
});

test('a script plays a turn frame by frame', async () => {
  const lost = { content: { message: 'No conversation found with session ID' } };
  switches.turns = [
    {
      prompt: 'lost session',
      times: 1,
      steps: [
        { send: { type: 'error', ...lost } },
        { end: { type: 'error', ...lost, error_code: 'claude_session_not_found' } },
      ],
    },
  ];
  const page = await Page.open();
  page.send({ ...TURN, prompt: 'lost session' });
  // The first error is the scripted `send`, the second the `end`. Only the ending one carries the
  // code and the stamp of the turn.
  expect(await page.until('error', 2)).toMatchObject({
    error_code: 'claude_session_not_found',
    client_sent_at_ms: 42,
  });
  expect(page.frames[0]).not.toHaveProperty('client_sent_at_ms');
});

test('a compact clears the Codex thread, and leaves a steer to the next turn', async () => {
  const page = await Page.open();
  // The fields after the spread win, so `codex` replaces the provider from `TURN`.
  page.send({ ...TURN, type: 'compact', provider: 'codex', prompt: '/compact', codex_thread_id: 'thread-1' });
  page.send({ type: 'steer', session_id: 'chat-1', prompt: 'more', request_id: 'steer-1' });
  expect(await page.until('steer_rejected')).toMatchObject({ queue_for_next_turn: true });
  expect(await page.until('done')).toMatchObject({ codex_thread_id: null, context_reset: true });
  // Compares the whole list, so an extra frame or another order fails the test as well.
  expect(page.frames.map(({ type }) => type)).toEqual([
    'steer_rejected',
    'working_hint',
    'context_window_usage',
    'done',
  ]);
});

test('a frame that nobody knows is reported; an older helper runs it as a turn', async () => {
  const page = await Page.open();
  page.send({ type: 'set_skills', skills: [] });
  page.send({ type: 'set_colour' });
  // No frame answers an unknown type, hence the polling. The exact list also shows that
  // `set_skills`, sent first, was not reported.
  await expect.poll(() => problems).toEqual(['Unknown frame type "set_colour".']);
  switches = { older: true, turns: [{ steps: [] }] };
  const next = await Page.open();
  next.send({ ...TURN, type: 'set_skills', skills: [] });
  await next.until('done');
});

test('faults strike the requests that they name, as often as they say', async () => {
  const route = 'POST /storage/v1/load';
  // The first fault strikes only the body with `chat_id` "bad". The second strikes the next load
  // and is then used up, so the third request below reaches the store.
  switches.faults = [
    { route, where: { chat_id: 'bad' }, effect: 'answer', status: 500, json: { success: false } },
    { route, times: 1, effect: 'lose-answer' },
    { route: 'GET /health', effect: 'fields', set: { executable_md5: 'x' }, remove: ['features'] },
  ];
  expect(await post('/storage/v1/load', { kind: 'chat', chat_id: 'bad' })).toEqual({ success: false });
  await expect(post('/storage/v1/load', { kind: 'manifest' })).rejects.toThrow();
  expect(await post('/storage/v1/load', { kind: 'manifest' })).toMatchObject({ status: 'missing' });
  const health = asRecord(await (await fetch(address('/health'))).json());
  expect(health).toMatchObject({ ready: true, executable_md5: 'x' });
  expect(health).not.toHaveProperty('features');
});

test('an install reports its progress and leaves what the host looks for', async () => {
  const response = await fetch(address('/setup/install-codex'), {
    method: 'POST',
    headers: { ...token(), Accept: 'text/event-stream' },
  });
  // A blank line ends each event; without `trimEnd` the split would leave an empty last item.
  const events = (await response.text()).trimEnd().split('\n\n');
  expect(events.at(0)).toMatch(/^event: progress\ndata: \{"status":"downloading"/);
  expect(events.at(-1)).toMatch(/^event: result\ndata: \{"success":true/);
  // Any execute bit will do. A mode that is not a number counts as 0 and fails.
  for (const name of ['codex', 'codex-code-mode-host']) {
    expect(asNumber((await stat(join(userData, 'codex', name))).mode, 0) & 0o111).not.toBe(0);
  }
  // `stat` rejects for a missing file, so the call is itself the assertion.
  await stat(join(userData, 'codex', 'version.json'));
});
