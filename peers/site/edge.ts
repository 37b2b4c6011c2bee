/** The edge service: account settings, the package of skills, what the application sends back to Studio. */
import { type Answer, failure, json, type PeerRequest, type Routes } from '../shared/http.ts';
import { restoreScript } from '../shared/studio-game.ts';
import { asNumber, asRecord, asText, type Fields } from '../shared/values.ts';
import { ACTIONS_PER_MONTH, type Account, type Accounts } from './accounts.ts';
import { PACKAGE_FILES, PACKAGE_VERSION } from './skill-package.ts';

const CREDITS = 'managed_ai_credits';
const ACTIONS = 'quorvex_actions';

/** The account of a request; without one the answer is 401. */
export type WithAccount = (
  handle: (request: PeerRequest, account: Account) => Answer | Promise<Answer>,
) => (request: PeerRequest) => Answer | Promise<Answer>;

function roundCredits(credits: number): number {
  return Math.round(credits * 100) / 100;
}

function settingsOf(account: Account): Fields {
  const credits = { balance_type: CREDITS, label: 'Quorvex Credits', credits_remaining: account.credits };
  const actions = {
    balance_type: ACTIONS,
    label: 'Quorvex Actions',
    credits_remaining: account.actions,
    monthly_allocation: ACTIONS_PER_MONTH,
  };
  return {
    settingsValues: { autoPlaytest: account.autoPlaytest, use_quorvex_credits: account.useQuorvexCredits },
    use_managed_ai_credits: account.useQuorvexCredits,
    ai_provider_mode: account.useQuorvexCredits ? 'managed' : 'bring_your_own',
    managed_ai_credits: credits,
    action_balance: actions,
    account_credits: account.useQuorvexCredits ? credits : actions,
  };
}

function changeSettings(account: Account, change: Fields): void {
  const named = change.key === 'autoPlaytest' ? change.value : change.autoPlaytest;
  if (typeof named === 'boolean') account.autoPlaytest = named;
  if (typeof change.use_quorvex_credits === 'boolean') account.useQuorvexCredits = change.use_quorvex_credits;
}

export function edgeRoutes(accounts: Accounts, withAccount: WithAccount, gameFolder: string | null): Routes {
  const accepted = () => json({ success: true });
  return {
    'GET /edge/settings': withAccount((_, account) => json(settingsOf(account))),
    'PUT /edge/settings': withAccount(async (request, account) => {
      changeSettings(account, asRecord(request.json));
      await accounts.save();
      return json(settingsOf(account));
    }),
    'GET /edge/package': withAccount(() => json({ version: PACKAGE_VERSION, files: PACKAGE_FILES })),

    // The key stands in the path, as Studio's own requests have it.
    'POST /edge/restore-script/:key': async ({ params, json: body }) => {
      if (!accounts.find(params.key ?? '')) return failure(401, 'Unknown key');
      const { path, content } = asRecord(body);
      const restored =
        gameFolder !== null && (await restoreScript(gameFolder, asText(path), asText(content)));
      return json(
        restored ? { success: true } : { success: false, error: 'The script could not be written.' },
      );
    },

    /** The helper tells the charges at the end of a turn. */
    'POST /edge/turn-charges': withAccount(async (request, account) => {
      const { turn_id: turnId, credits, actions } = asRecord(request.json);
      const charged = asNumber(credits, 0);
      account.credits = roundCredits(Math.max(0, account.credits - charged));
      account.actions = Math.max(0, account.actions - asNumber(actions, 0));
      if (charged > 0) account.charges[asText(turnId)] = charged;
      await accounts.save();
      return accepted();
    }),

    // These routes hear only from a queue that earlier versions have left.
    'PUT /edge/chats/sync': withAccount(accepted),
    'POST /edge/chats': withAccount(accepted),
    'PUT /edge/chats/:id': withAccount(accepted),
    'DELETE /edge/chats/:id': withAccount(accepted),
    'PUT /edge/projects/:id': withAccount(accepted),
    'DELETE /edge/projects/:id': withAccount(accepted),
  };
}
