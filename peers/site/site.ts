/** The maker's site of one deployment: accounts, sign-in, releases, plugin. One table of routes; the edge has its own. */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Deployment } from '../../app/src/js/core/service-settings.ts';
import { type Answer, failure, json, type PeerRequest, page, type Routes, text } from '../shared/http.ts';
import { asRecord, asText, isRecord } from '../shared/values.ts';
import type { Accounts } from './accounts.ts';
import { analyticsRoutes } from './analytics.ts';
import { dashboardRoutes } from './dashboard.ts';
import { edgeRoutes, type WithAccount } from './edge.ts';
import { INPUT_VIDEO } from './input-video.ts';

const DESKTOP_VERSION = '1.3.3';
const PLUGIN_SOURCE = `-- Quorvex plugin, stand-in for development
local toolbar = plugin:CreateToolbar("Quorvex")
local button = toolbar:CreateButton("Connect", "Connect to Quorvex Studio", "")
button.Click:Connect(function()
	print("Quorvex is connected")
end)
`;

export interface SiteOptions {
  environment: Deployment;
  accounts: Accounts;
  /** The game that is open in Studio; without one, edits can't be taken back there. */
  gameFolder: string | null;
  /** Served as every system's release of the helper. */
  helperExecutable: string | null;
}

export function siteRoutes({ environment, accounts, gameFolder, helperExecutable }: SiteOptions): Routes {
  /** The key of each finished browser sign-in; null once it has been handed out. */
  const finishedLogins = new Map<string, string | null>();

  const withAccount: WithAccount = (handle) => (request) => {
    const [, key = ''] = /^Bearer (.+)$/.exec(asText(request.headers.authorization)) ?? [];
    const account = accounts.find(key);
    return account ? handle(request, account) : failure(401, 'Invalid key');
  };

  async function helperRelease(): Promise<Answer> {
    const bytes = helperExecutable ? await readFile(helperExecutable).catch(() => null) : null;
    if (!bytes) return failure(404, 'No release');
    const etag = `"${createHash('md5').update(bytes).digest('hex')}"`;
    return { status: 200, headers: { 'Content-Type': 'application/octet-stream', ETag: etag }, body: bytes };
  }

  function loginStatus({ url }: PeerRequest): Answer {
    const state = url.searchParams.get('state') ?? '';
    const key = finishedLogins.get(state);
    if (key === undefined) return json({ status: 'pending' });
    if (key === null) return failure(410, 'This sign-in has been used.');
    finishedLogins.set(state, null);
    return json({ status: 'complete', api_key: key });
  }

  return {
    'GET /api/connection-health': () => json({ service: 'quorvex', environment }),
    'GET /api/desktop-runtime-config': () => json({ claude_api_proxy_enabled: true }),

    'GET /api/desktop-login/status': loginStatus,
    'GET /desktop-login': async ({ url }) => {
      const state = url.searchParams.get('state');
      if (!state) return failure(400, 'The address names no sign-in.');
      finishedLogins.set(state, await accounts.issueKey());
      return page('You are signed in', 'Quorvex Studio picks it up by itself. You can close this page.');
    },
    ...dashboardRoutes(accounts, withAccount),
    'GET /download': () => page('Download', 'You run Quorvex Studio from its source.'),
    'GET /support': () => page('Support', 'Nobody answers here: this is the local site.'),

    'GET /api/ai/credits': withAccount((_, account) => json({ credits_remaining: account.credits })),
    'GET /api/ai/credits/request': withAccount(({ url }, account) => {
      const charged = account.charges[url.searchParams.get('turn_id') ?? ''];
      return charged === undefined ? failure(404, 'No charge') : json({ credits_charged: charged });
    }),
    'GET /api/skills': withAccount((_, account) =>
      account.skills ? json(account.skills) : failure(404, 'No skills yet'),
    ),
    'PUT /api/skills': withAccount(async (request, account) => {
      if (!isRecord(request.json)) return failure(400, 'The document is no JSON object.');
      const stored = account.skills;
      const applied = asText(request.json.updated_at) >= asText(stored?.updated_at);
      if (applied) account.skills = request.json;
      await accounts.save();
      return json({ ...account.skills, applied });
    }),
    'POST /api/chat-sync/commit': withAccount((request, account) => {
      const {
        chat_id: chatId,
        quorvex_chat_file: chat,
        agent_chat_file: transcript,
      } = asRecord(request.json);
      const whole =
        asText(chatId) && [chat, transcript].every((file) => typeof asRecord(file).content === 'string');
      if (!whole) return failure(400, 'The commit lacks a file.');
      accounts.commitsOf(account).set(asText(chatId), asRecord(request.json));
      return json({});
    }),
    ...analyticsRoutes(withAccount),
    'POST /api/crash-report': () => json({}),

    'GET /plugin/version': () => {
      const hash = createHash('sha256').update(PLUGIN_SOURCE).digest('hex').slice(0, 16);
      return json({ version: '2.8.0', hash });
    },
    'GET /plugin/StudioPlugin.lua': () => text(PLUGIN_SOURCE),

    'GET /releases/desktop-version.json': () => json({ version: DESKTOP_VERSION }),
    'GET /releases/AdvancedKeyboardAndMouseInput.mp4': () => ({
      status: 200,
      headers: { 'Content-Type': 'video/mp4' },
      body: INPUT_VIDEO,
    }),
    'GET /releases/quorvex-infra-win32-x64.exe': helperRelease,
    'GET /releases/quorvex-infra-darwin-x64': helperRelease,
    'GET /releases/quorvex-infra-darwin-arm64': helperRelease,
    'GET /releases/quorvex-infra-linux-x64': helperRelease,

    ...edgeRoutes(accounts, withAccount, gameFolder),
  };
}
