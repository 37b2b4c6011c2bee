import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { OutboundFrame } from '../protocol/frames.ts';
import { QuorvexHarness } from './index.ts';
import { readRequest } from './request.ts';
import { type HarnessRunner, runner } from './runner-bundle.ts';

// Loading the parser takes longer than a test waits for an answer.
beforeAll(() => runner.loadParser());
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** The harness on a socket that only takes notes. */
function connect(load: () => Promise<HarnessRunner> = async () => runner) {
  const sent: Record<string, unknown>[] = [];
  const socket = { open: true };
  const send = (frame: OutboundFrame | string) => {
    sent.push({ ...(typeof frame === 'string' ? {} : frame) });
    return socket.open;
  };
  const wsManager = { ws: {} as WebSocket, send };
  const harness = new QuorvexHarness({ wsManager }, load);
  return {
    harness,
    wsManager,
    socket,
    sent,
    request: (id: string, command: string) =>
      harness.handleMessage({ type: 'quorvex_harness_request', request_id: id, command, workdir: '/game' }),
    /** Waits for the frame with this place in the order of sending. */
    frame: (index: number) =>
      vi.waitFor(() => expect(sent[index]).toBeDefined()).then(() => sent[index] ?? {}),
    answer: (request: Record<string, unknown>, fields: object) =>
      harness.handleFSResponse({
        type: 'quorvex_harness_fs_response',
        fs_request_id: String(request.fs_request_id),
        ...fields,
      }),
  };
}

test('a command line is answered, its files by way of the helper', async () => {
  const { request, frame, answer } = connect();
  expect(request('r1', 'cat a.txt | wc -l; frob')).toBe(true);
  const read = await frame(0);
  expect(read).toEqual({
    type: 'quorvex_harness_fs_request',
    request_id: 'r1',
    fs_request_id: expect.stringMatching(/^fs-\d+-[0-9a-f]+$/),
    operation: 'read_file',
    workdir: '/game',
    path: 'a.txt',
  });
  expect(answer(read, { error: '', content: 'one\ntwo\n' })).toBe(true);
  expect(await frame(1)).toEqual({
    type: 'quorvex_harness_response',
    request_id: 'r1',
    stdout: '2\n',
    stderr: 'frob: command not supported\n',
    exit_code: 127,
    duration_ms: expect.any(Number),
    error: '',
    timed_out: false,
    truncated: false,
  });
});

test('requests run side by side, and the first to finish answers first', async () => {
  const { request, frame, answer } = connect();
  request('slow', 'cat a.txt');
  const read = await frame(0);
  request('quick', 'echo hi');
  expect(await frame(1)).toMatchObject({ request_id: 'quick', stdout: 'hi\n' });
  answer(read, { content: 'late' });
  expect(await frame(2)).toMatchObject({ request_id: 'slow', stdout: 'late' });
});

describe('a file operation that fails ends the run', () => {
  test('with what the helper says', async () => {
    const { request, frame, answer } = connect();
    request('r1', 'echo lost; cat a.txt || echo none');
    answer(await frame(0), { error: 'no such file' });
    expect(await frame(1)).toMatchObject({
      stdout: '',
      stderr: 'a.txt: no such file\n',
      exit_code: 1,
      error: 'a.txt: no such file',
    });
  });

  test('when no answer comes, and one that comes later is swallowed', async () => {
    const { request, frame, answer } = connect();
    request('r1', 'mkdir a');
    const operation = await frame(0);
    vi.advanceTimersByTime(30_000);
    expect(await frame(1)).toMatchObject({
      stderr: 'Timed out waiting for mkdir; the run ended there, and these changes stand: perhaps a\n',
      exit_code: 1,
    });
    expect(answer(operation, {})).toBe(true);
  });

  test('when the socket is closed', async () => {
    const { request, frame, socket } = connect();
    socket.open = false;
    request('r1', 'cat a');
    expect(await frame(1)).toMatchObject({ stderr: 'WebSocket is not open\n', exit_code: 1 });
  });
});

test('a line that outlives its connection changes no files on the next one, and answers unless its id means another line', async () => {
  const { request, frame, wsManager } = connect();
  for (const id of ['r1', 'r2', 'r3']) request(id, id === 'r2' ? 'sleep 5; echo done' : 'sleep 5; touch a');
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(3));
  wsManager.ws = {} as WebSocket;
  request('r3', 'echo anew');
  expect(await frame(0)).toMatchObject({ request_id: 'r3', stdout: 'anew\n' });
  await vi.advanceTimersByTimeAsync(5000);
  request('r4', 'echo last');
  const message = 'The connection was lost; the run ended there, and these changes stand: perhaps a';
  // Lines that run side by side may finish in any order.
  const answers = [await frame(1), await frame(2), await frame(3)];
  expect(Object.fromEntries(answers.map((answer) => [answer.request_id, answer]))).toMatchObject({
    r1: { stderr: `${message}\n`, exit_code: 1 },
    r2: { stdout: 'done\n' },
    r4: { stdout: 'last\n' },
  });
});

test('a part that fails to load is loaded again at the next request', async () => {
  const loadBundle = vi.fn(async () => ({ ...runner, loadParser }));
  const loadParser = vi.fn(runner.loadParser);
  loadBundle.mockRejectedValueOnce(new Error('no bundle'));
  loadParser.mockRejectedValueOnce(new Error('no parser'));
  const { request, frame } = connect(loadBundle);
  request('r1', 'echo 1');
  expect(await frame(0)).toEqual({
    type: 'quorvex_harness_response',
    request_id: 'r1',
    stdout: '',
    stderr: 'no bundle',
    exit_code: 1,
    error: 'no bundle',
  });
  request('r2', 'echo 2');
  expect(await frame(1)).toMatchObject({ stderr: 'no parser\n', exit_code: 1, timed_out: false });
  request('r3', 'echo 3');
  expect(await frame(2)).toMatchObject({ stdout: '3\n' });
});

test('other frames are left to others', () => {
  const { harness } = connect();
  const frame = { type: 'agent_text', session_id: 's', content: '' } as const;
  expect([harness.handleMessage(frame), harness.handleFSResponse(frame)]).toEqual([false, false]);
});

test.each([
  [{}, { command: '', workdir: '/tmp', timeoutMs: 30_000, maxOutputBytes: 1_048_576 }],
  [
    { workdir: '  ', timeout_ms: '5000', max_output_bytes: 0.5 },
    { workdir: '/tmp', timeoutMs: 5_000, maxOutputBytes: 1 },
  ],
  [
    { workdir: ' /a ', timeout_ms: 0.5, max_output_bytes: 1e9 },
    { workdir: '/a', timeoutMs: 1_000, maxOutputBytes: 16_777_216 },
  ],
  [
    { timeout_ms: 500_000, max_output_bytes: -1 },
    { timeoutMs: 120_000, maxOutputBytes: 1_048_576 },
  ],
  [
    { timeout_ms: 'abc', command: 5 },
    { timeoutMs: 30_000, command: '5' },
  ],
])('limits of %j', (fields, expected) => {
  expect(readRequest({ type: 'quorvex_harness_request', ...fields })).toMatchObject(expected);
});
