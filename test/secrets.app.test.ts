/** Requests that carry a secret fail, and nothing that is written down afterwards holds any of it. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { newUser, signInByBrowser } from './first-run-steps.ts';

/** Of a form that nothing recognises: another service may hand out such a key one day. */
const PROJECT_KEY = 'key of a project';

const RELAY = 'GET /setup/quorvex-login/status';

let run: AppRun;

shareRun(
  newUser({
    // An older helper, so that the page asks the site as well.
    faults: [
      { route: RELAY, effect: 'bad-gateway', times: 1 },
      { route: RELAY, effect: 'answer', status: 404 },
    ],
  }),
  (fresh) => {
    run = fresh;
  },
);

/** A gateway's error page, and an answer that the browser keeps from the page. */
const FAILURES = [
  { effect: 'bad-gateway' },
  { effect: 'answer', status: 503, headers: { 'Access-Control-Allow-Origin': 'https://elsewhere.example' } },
] as const;

test('neither log nor output holds a key, the state of a sign-in or the token of the helper', async () => {
  const { faults, services } = run.peers;
  const login = 'GET /api/desktop-login/status';
  faults.site = FAILURES.map((failure) => ({ ...failure, route: login, times: 1 }));
  await signInByBrowser(run);
  await run.page.waitForFunction('app.apiKey');
  const [state = ''] = /(?<=state=)\S+/.exec(await readFile(join(run.userData, 'opened.log'), 'utf8')) ?? [];
  const accountKey = String(await run.page.evaluate('app.apiKey'));
  const token = (await readFile(join(run.userData, 'local-api-token-v1'), 'utf8')).trim();

  for (const key of [accountKey, PROJECT_KEY]) {
    for (const failure of FAILURES) {
      faults.site = [{ ...failure, route: 'POST /edge/restore-script/:key' }];
      const restoring = `app.diffPreview.restoreScriptViaEdge('game.Gems', '', '${key}')`;
      expect(await run.page.evaluate(restoring)).toBe(false);
    }
  }
  await run.page.evaluate(`
    console.log('x'.repeat(7990) + '${accountKey}');
    setTimeout(() => { throw new Error('Refused: ${accountKey}'); });
    setTimeout(() => console.log('quorvex.auth.${token}', 'the last line'));`);
  await vi.waitFor(() => expect(run.uncaughtErrors().join()).toContain('Refused'));

  const logFile = join(run.userData, 'quorvex-renderer.log');
  for (const read of [() => readFile(logFile, 'utf8'), async () => run.application.log()]) {
    await vi.waitFor(async () => expect(await read()).toContain('the last line'));
    const written = await read();
    for (const secret of [accountKey, state, token, PROJECT_KEY, encodeURI(PROJECT_KEY)]) {
      expect(secret.length).toBeGreaterThan(8);
      expect(written).not.toContain(secret.slice(0, 9));
    }
    // What failed, and how, can still be read.
    expect(written).toContain(`${services.prod.site}/edge/restore-script/[redacted]`);
    expect(written).toContain('a status of 502');
  }
});
