import { afterEach, expect, test, vi } from 'vitest';
import type { SetupResult } from '../../core/contracts/setup.ts';
import { installCodexCli } from './codex-install.ts';

afterEach(() => vi.unstubAllGlobals());

const done = { success: true };
const broken = { success: false, streamFailed: true, error: 'closed' };
const missing = { success: false, httpStatus: 404, error: 'Request failed (404)' };
const full = { success: false, httpStatus: 500, error: 'Disk full' };
const busy = { success: false, error: 'Install already in progress' };

test.each<[string, (SetupResult | Error)[], SetupResult, SetupResult, number]>([
  ['goes on after a broken stream', [broken, broken, done], busy, done, 0],
  ['gives up after three', [broken, broken, broken], done, broken, 0],
  ['fails by its own word', [full], done, full, 0],
  ['lacks the route', [missing], busy, busy, 1],
  ['is out of reach', [new Error('Failed to fetch')], done, done, 1],
])('a helper that %s', async (_case, answers, hostAnswer, result, hostInstalls) => {
  const askHost = vi.fn(async () => hostAnswer);
  vi.stubGlobal('shellBridge', { installCodexCli: askHost });
  const post = async () => {
    const answer = answers.shift() ?? full;
    if (answer instanceof Error) throw answer;
    return answer;
  };
  expect(await installCodexCli(post, {})).toEqual(result);
  expect(askHost).toHaveBeenCalledTimes(hostInstalls);
  expect(answers).toEqual([]);
});
