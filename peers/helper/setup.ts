/** The setup routes. They install, sign in and switch on stand-ins only, never anything of the user's. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type Cli, installStub, isInstalled, isSignedIn, setSignedIn } from '../shared/cli-stubs.ts';
import { type Answer, events, failure, json, type PeerRequest, type Routes } from '../shared/http.ts';
import { asRecord, asText, errorMessage, type Fields, parseJson } from '../shared/values.ts';

export interface SetupOptions {
  userData: string;
  /** The one site that is asked for a sign-in, whatever a request says. */
  siteUrl: string;
  /**
   * Steps may be fractions, such as 0.4 between two progress reports. How long a step lasts is up
   * to whoever passes this in.
   */
  pause: (steps?: number) => Promise<void>;
  /** An older helper lacks the route by which the page tells whether it takes MCP servers. */
  isOlder: () => boolean;
}

/**
 * Both installs work out their progress from this size.
 */
const INSTALL_BYTES = 48_000_000;
/**
 * Holds for the Claude sign-in as well, since signInSoon serves both.
 */
const CODEX_LOGIN_STEPS = 3;

/**
 * Looks anywhere in the header, so a list of types that includes the event stream counts too.
 */
function wantsEvents(request: PeerRequest): boolean {
  return asText(request.headers.accept).includes('text/event-stream');
}

/** Plain JSON, or a stream of its progress for a caller that asks for one. */
async function report(
  request: PeerRequest,
  work: (tell: (progress: Fields) => void) => Promise<Fields>,
): Promise<Answer> {
  // Here a failure of the work rejects the whole call, whereas in a stream it becomes an error
  // event.
  if (!wantsEvents(request)) return json(await work(() => {}));
  // The work starts at once, before anyone reads the stream, so its progress queues up here until
  // then.
  const waiting: Fields[] = [];
  // Does nothing until the stream waits, so the work may report at any time.
  let wake = () => {};
  const result = work((progress) => {
    waiting.push(progress);
    wake();
  });
  async function* stream() {
    let ended = false;
    // Turns failure into a value as well: the stream can await it at the end without a throw, and
    // its last event is either the result or the error.
    const outcome = result.then(
      (value) => ({ event: 'result', data: JSON.stringify(value) }),
      (error) => ({ event: 'error', data: JSON.stringify({ error: errorMessage(error) }) }),
    );
    void outcome.then(() => {
      ended = true;
      wake();
    });
    // Progress told just before the work ended is still in the queue, so it must be drained before
    // the outcome goes out.
    while (!ended || waiting.length > 0) {
      const progress = waiting.shift();
      if (progress) yield { event: 'progress', data: JSON.stringify(progress) };
      else if (!ended) {
        // Nothing is awaited between finding the queue empty and setting wake, so no report can
        // slip in unnoticed and leave the stream asleep.
        await new Promise<void>((resolve) => {
          wake = resolve;
        });
      }
    }
    yield await outcome;
  }
  return events(stream());
}

/** A failure shows in the next status: nothing has changed. */
function inBackground(work: Promise<unknown>): void {
  // Nobody awaits this work, and by default Node ends the process on a rejection without a
  // handler.
  work.catch(() => {});
}

/**
 * What runs and how far it got lives in this closure, shared by the routes of one call. It is lost
 * with the process, while installs and sign-ins are asked of the stubs under userData.
 */
export function setupRoutes({ userData, siteUrl, pause, isOlder }: SetupOptions): Routes {
  /** The sign-in that runs; a restart takes its place. */
  let codexLogin: Promise<void> | null = null;
  let claudePreparation: 'not begun' | 'running' | 'done' = 'not begun';
  /**
   * How many of four parts are there: an install that is asked for again, after its stream broke, goes on from here.
   */
  let codexPartsLoaded = 0;

  /** The host writes the folder itself while a staging file of the main program lies there. */
  async function hostInstallsCodex(): Promise<boolean> {
    // No folder yet means that no install by the host is under way.
    const names = await readdir(join(userData, 'codex')).catch(() => []);
    return names.some(
      (name) => name.endsWith('.tmp') && !name.startsWith('codex-code-mode-host') && name.startsWith('codex'),
    );
  }

  async function installCodex(tell: (progress: Fields) => void): Promise<Fields> {
    // Asks again after every pause, without a limit: a staging file that stays there keeps the
    // install waiting.
    while (await hostInstallsCodex()) await pause();
    // Counts from 0 to 4 inclusive, so a full run reports five times: 0, 23, 45, 68 and 90
    // percent, in steps of 12,000,000 bytes. The last 10 percent are left to the stages below.
    for (; codexPartsLoaded <= 4; codexPartsLoaded += 1) {
      const part = codexPartsLoaded / 4;
      tell({
        status: 'downloading',
        percent: Math.round(part * 90),
        downloadedBytes: part * INSTALL_BYTES,
        totalBytes: INSTALL_BYTES,
      });
      await pause(0.4);
    }
    for (const [status, percent] of [
      ['verifying', 92],
      ['installing', 96],
    ] as const) {
      tell({ status, percent });
      await pause(0.4);
    }
    const version = await installStub(userData, 'codex');
    // Reset only once the stub is in place. If installStub fails, the count stays at 5, and the
    // next request skips the download and begins with verifying.
    codexPartsLoaded = 0;
    tell({ status: 'complete', percent: 100 });
    return { success: true, version };
  }

  async function reinstallClaude(tell: (progress: Fields) => void): Promise<Fields> {
    tell({ stage: 'resolving_release' });
    await pause(0.4);
    tell({ stage: 'fetching_manifest' });
    // Reports bytes without a percentage: 4.8, 19.2, 33.6 and 48 million. No part is remembered,
    // so a repeated request starts from the beginning.
    for (const part of [0.1, 0.4, 0.7, 1]) {
      tell({ stage: 'downloading', bytes_downloaded: part * INSTALL_BYTES, total_bytes: INSTALL_BYTES });
      await pause(0.4);
    }
    tell({ stage: 'installing' });
    return { success: true, version: await installStub(userData, 'claude') };
  }

  async function signInSoon(cli: Cli): Promise<void> {
    await pause(CODEX_LOGIN_STEPS);
    await setSignedIn(userData, cli, true);
  }

  return {
    'POST /setup/claude-auth/check': async () => {
      const installed = await isInstalled(userData, 'claude');
      const authenticated = await isSignedIn(userData, 'claude');
      return json({ success: true, installed, authenticated, timed_out: false });
    },
    'POST /setup/prepare-claude-code': async () => {
      // A finished preparation is enough by itself, as it only waits and installs nothing.
      if (claudePreparation === 'done' || (await isInstalled(userData, 'claude'))) {
        return json({ success: true, ready: true });
      }
      // The page asks repeatedly: the first call starts the wait, and calls during it get the same
      // answer without starting another.
      if (claudePreparation === 'not begun') {
        claudePreparation = 'running';
        inBackground(
          pause(2).then(() => {
            claudePreparation = 'done';
          }),
        );
      }
      return json({ success: false, ready: false, preparing: true });
    },
    'POST /setup/reinstall-claude': (request) => report(request, reinstallClaude),
    'POST /setup/install-codex': (request) => report(request, installCodex),

    'POST /setup/start-codex-login': async ({ url }) => {
      if (!(await isInstalled(userData, 'codex')))
        return json({ success: false, error: 'codex cli not found' });
      // Without restart=1 a second request joins the sign-in that runs instead of starting one
      // beside it.
      if (codexLogin && url.searchParams.get('restart') !== '1') {
        return json({ success: true, already_running: true });
      }
      const login = signInSoon('codex').finally(() => {
        // A sign-in that was replaced still runs to its end. Without this check it would clear its
        // successor, and the status would report too early that nothing runs.
        if (codexLogin === login) codexLogin = null;
      });
      codexLogin = login;
      inBackground(login);
      return json({ success: true });
    },
    'GET /setup/codex-login/status': async () => {
      // A running sign-in hides an earlier one that still stands; only after it ends does the
      // stub's own state decide.
      if (codexLogin) return json({ success: false, running: true });
      return json({ success: await isSignedIn(userData, 'codex'), running: false });
    },
    'GET /setup/codex-account/status': async () => {
      // No account is a valid answer, hence success with found set to false.
      if (!(await isSignedIn(userData, 'codex'))) return json({ success: true, found: false });
      return json({
        success: true,
        found: true,
        account_email: 'builder@quorvex.example',
        account_plan: 'Plus',
        account_plan_raw: 'plus',
      });
    },
    'POST /setup/codex-logout': async () => {
      await setSignedIn(userData, 'codex', false);
      return json({ success: true });
    },
    'POST /setup/open-claude-login-terminal': async () => {
      if (!(await isInstalled(userData, 'claude'))) {
        return json({ success: false, error: 'Claude Code is not installed.' });
      }
      // Unlike the Codex sign-in, this one is not remembered: it shows only when claude-auth/check
      // next finds it done.
      inBackground(signInSoon('claude'));
      return json({ success: true });
    },

    'POST /setup/install-plugin': async () => {
      await pause();
      return json({ success: true, message: 'The Quorvex plugin is installed.' });
    },
    'POST /setup/close-roblox-studio': () => json({ success: true, not_running: true }),
    'GET /setup/studio-mcp/status': () => json({ success: true, status: 'enabled' }),
    'POST /setup/enable-studio-mcp': () => json({ success: true, status: 'enabled' }),

    'GET /setup/quorvex-login/status': async ({ url }) => {
      const state = url.searchParams.get('state') ?? '';
      // The state is encoded, so it stays one query value and cannot add parameters of its own.
      const address = `${siteUrl}/api/desktop-login/status?state=${encodeURIComponent(state)}`;
      // A redirect counts as a failure, so no site but siteUrl is followed; it ends in the same
      // 502 as a refused connection.
      const response = await fetch(address, { redirect: 'error' }).catch(() => null);
      if (!response) return failure(502, 'The site does not answer.');
      // The site's status is passed on even when its body is replaced for not being JSON.
      return json(parseJson(await response.text()) ?? { error: 'The site gave no JSON.' }, response.status);
    },

    'GET /setup/obsidian/vaults': () =>
      isOlder()
        ? failure(404, 'Not Found')
        : json({
            success: true,
            installed: true,
            vaults: [
              { name: 'Game design', path: join(userData, 'vaults', 'Game design'), exists: true },
              { name: 'Old notes', path: join(userData, 'vaults', 'Old notes'), exists: false },
            ],
          }),
    'POST /setup/mcp/test': (request) => {
      const server = asRecord(asRecord(request.json).server);
      // The request itself worked, so success stays true; ok tells how the test of the server
      // went.
      if (!asText(server.name))
        return json({ success: true, ok: false, tools: [], error: 'The server has no name.' });
      const tools = server.preset === 'obsidian' ? ['search_notes', 'read_note'] : ['search', 'fetch'];
      return json({ success: true, ok: true, tools });
    },
  };
}
