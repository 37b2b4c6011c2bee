/**
 * The web dashboard and what the edge does for it: a prompt is handed in, relayed to the account's helper, and the
 * application's events about it are kept for whoever asks. All of it lasts as long as the process.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { events, failure, json, page, type Routes } from '../shared/http.ts';
import { asRecord, asText } from '../shared/values.ts';
import type { Account, Accounts } from './accounts.ts';
import type { WithAccount } from './edge.ts';

interface Run {
  account: Account;
  frame: { type: 'remote_prompt'; id: string; prompt: string; model?: string };
  events: unknown[];
}

const dashboardBody = (key: string) => `A new key of your local account: ${key}</p>
<p>Hand a prompt to the running application.</p>
<form><textarea name="prompt" aria-label="Prompt" rows="4" style="width:100%;font:inherit"></textarea><button>Run</button></form>
<pre style="white-space:pre-wrap" role="status"></pre>
<script>
const headers = { Authorization: 'Bearer ${key}' };
const ask = async (path, body) => (await fetch('/edge/remote-prompt' + path, { headers, method: body ? 'POST' : 'GET', body })).json();
let id;
document.forms[0].onsubmit = async (event) => {
  event.preventDefault();
  ({ id } = await ask('', JSON.stringify({ prompt: event.target.prompt.value })));
};
setInterval(async () => {
  if (!id) return;
  const { events } = await ask('/' + id + '/events');
  document.querySelector('pre').textContent = events.map(({ kind, text }) => (kind === 'status' ? '\\n[' + text + ']\\n' : text)).join('');
}, 500);
</script><p>`;

export function dashboardRoutes(accounts: Accounts, withAccount: WithAccount): Routes {
  const runs: Run[] = [];
  const arrivals = new EventEmitter().setMaxListeners(0);

  const findRun = (account: Account, id: string | undefined) =>
    runs.find((run) => run.account === account && run.frame.id === id);

  /** A helper that connects late, or again, gets every prompt that no application has answered. */
  async function* relay(account: Account) {
    yield { event: 'open', data: '' };
    for (let index = 0; ; index += 1) {
      if (index === runs.length) await once(arrivals, 'run');
      const run = runs[index];
      if (run?.account === account && run.events.length === 0) yield { data: JSON.stringify(run.frame) };
    }
  }

  return {
    'GET /dashboard': async ({ headers }) => {
      // The page holds a key, so it is for the browser's address bar and for no other page's script.
      if (headers.origin) return failure(403, 'Open the dashboard in a browser.');
      return page('Dashboard', dashboardBody(await accounts.issueKey()));
    },
    'POST /edge/remote-prompt': withAccount((request, account) => {
      const { prompt, model } = asRecord(request.json);
      const id = randomUUID();
      const frame = {
        type: 'remote_prompt',
        id,
        prompt: asText(prompt),
        model: asText(model) || undefined,
      } as const;
      runs.push({ account, frame, events: [] });
      arrivals.emit('run');
      return json({ id });
    }),
    'GET /edge/relay': withAccount((_, account) => events(relay(account))),
    'POST /edge/remote-prompt/:id/events': withAccount(({ params, json: body }, account) => {
      const batch = asRecord(body).events;
      if (!Array.isArray(batch)) return failure(400, 'The body holds no events.');
      // A test may hand the helper a prompt that never came through here.
      findRun(account, params.id)?.events.push(...batch);
      return json({ success: true });
    }),
    'GET /edge/remote-prompt/:id/events': withAccount(({ params }, account) => {
      const run = findRun(account, params.id);
      return run ? json({ events: run.events }) : failure(404, 'No such run');
    }),
  };
}
