import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import { cloneThreadForRewind, deleteClonedRollout } from './codex-rewind.ts';

const META = '{"type":"session_meta","payload":{"id":"thread-1","cwd":"/game"},"extra":1}';
const START = '{"type":"turn_context"}';
const END = '{"type":"task_complete"}';
const WORK = '{"type":"response_item"}';

let home: string;
let sessions: string;

beforeEach(() => {
  home = newFolder();
  sessions = join(home, '.codex/sessions');
  vi.stubEnv('HOME', home);
  vi.stubEnv('CODEX_HOME', join(home, 'other'));
  vi.stubEnv('USERPROFILE', '');
  vi.stubEnv('USER', 'nobody-at-all');
});
afterEach(() => vi.unstubAllEnvs());

function layRollout(content: string, name = '2025/01/02/rollout-2025-thread-1.jsonl'): string {
  const path = join(sessions, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

const keep = (turnsToKeep: unknown, threadId = 'thread-1') => cloneThreadForRewind({ threadId, turnsToKeep });

describe('a copy', () => {
  test('is a thread of its own in the folder of its day, beside an untouched source', async () => {
    const lines = [META, START, WORK, END, START, END, 'half written'];
    layRollout(META.replace('thread-1', 'thread-2'), '2025/01/03/rollout-thread-1-fork.jsonl');
    const source = layRollout(`${lines.join('\r\n')}\r\n`, '2025/01/02/rollout-unnamed.jsonl');
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 5, 9, 7, 2) });
    const result = await keep(2).finally(() => vi.useRealTimers());
    if (!result.success) throw new Error(result.error);
    const { threadId, rolloutPath } = result;
    expect(result).toEqual({
      success: true,
      threadId: expect.stringMatching(/^[0-9a-f]{8}-[0-9a-f]{4}-4/),
      rolloutPath: join(sessions, `2026/03/05/rollout-2026-03-05T09-07-02-${threadId}.jsonl`),
      sourceRolloutPath: source,
      turnsKept: 2,
    });
    const copy = [META.replace('thread-1', threadId), ...lines.slice(1, 6)];
    expect(readFileSync(rolloutPath, 'utf8')).toBe(`${copy.join('\n')}\n`);
    expect(readFileSync(source, 'utf8')).toContain('half written');
  });

  test.each([
    // lines after the first, turns to keep, lines in the copy
    [[START, WORK, START, WORK, START], 2, 5],
    [[START, WORK, START, WORK, START], 3, 6],
    [[START, END, START, END, START, END], 1, 3],
  ])('of %j kept for %i turn(s) has %i lines', async (lines, turns, count) => {
    layRollout([META, ...lines].join('\n'));
    const result = await keep(turns);
    const copy = result.success ? readFileSync(result.rolloutPath, 'utf8') : '';
    expect(copy.split('\n')).toHaveLength(count);
  });

  test.each<[string[], unknown, string]>([
    [[END], 0, 'turnsToKeep must be a positive integer'],
    [[END], 1.5, 'turnsToKeep must be a positive integer'],
    [[END, END], '2', 'turnsToKeep must be a positive integer'],
    [[START, START, START, END], 2, 'Rollout only contains 1 completed turn(s); cannot keep 2'],
    [[START, START, START], 4, 'Rollout only contains 3 turn(s); cannot keep 4'],
    [[], 1, 'Could not determine rewind boundary in rollout'],
    [[START, '{"type":', END], 1, 'Invalid JSONL line 3: '],
  ])('of %j for %j turns is refused', async (lines, turns, error) => {
    layRollout([META, ...lines].join('\n'));
    await expect(keep(turns)).rejects.toThrow(error);
  });

  test('needs a thread that exists', async () => {
    layRollout(META);
    await expect(keep(1, ' ')).rejects.toThrow('Missing Codex thread id');
    await expect(keep(1, 'thread')).rejects.toThrow('Could not find Codex rollout for thread thread');
  });
});

test('a copy can be deleted, and nothing else', async () => {
  const copy = layRollout(META);
  expect(await deleteClonedRollout(` ${copy} `)).toEqual({ success: true });
  expect(await deleteClonedRollout(copy)).toEqual({ success: true, notFound: true });
  expect(await deleteClonedRollout(join(sessions, 'no/such/rollout-1.jsonl'))).toMatchObject({
    notFound: true,
  });

  const outside = join(newFolder(), 'rollout-mine.jsonl');
  writeFileSync(outside, '');
  symlinkSync(dirname(outside), join(sessions, 'link'));
  const refused = [
    outside,
    join(sessions, '../rollout-1.jsonl'),
    layRollout('', 'notes.jsonl'),
    join(sessions, 'link/rollout-mine.jsonl'),
  ];
  for (const path of refused) await expect(deleteClonedRollout(path)).rejects.toThrow('Only Codex rollouts');
  await expect(deleteClonedRollout(undefined)).rejects.toThrow('Missing rollout path');
  expect(existsSync(outside)).toBe(true);
});
