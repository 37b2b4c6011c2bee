/** What a failure is, and so what the chat shows and offers for it. */
import type { ErrorCardOptions } from '../../core/contracts/timeline.ts';
import type { ProviderId } from '../../core/records.ts';
import type { SignInProvider } from '../../models/sign-in-provider.ts';
import { CLAUDE_PRICING_URL, NOTE_TITLE } from '../../models/status-pages.ts';
import * as is from './detection-text.ts';
import {
  ensureClaudeAuthErrorPrefix,
  ensureCodexAuthErrorPrefix,
  formatClaudeCreditLimitMessage,
  sanitizeCodexPlanRestrictedMessage,
} from './error-wording.ts';

export interface FailedTurn {
  /** The chat's provider: on the managed route, whose model it is. */
  provider: ProviderId;
  /**
   * Compared whole with the 1M list, so the "[1m]" ending counts.
   */
  model: string;
  /** Whose sign-in a card would offer. */
  returnToLoginProvider: SignInProvider | null;
  /** The turn ran on the managed route, where no sign-in of the user's own can help. */
  managed: boolean;
  /**
   * Matters only for credit messages, where it weighs as much as `managed`: while it is on, even a
   * turn on the user's own account doesn't get Claude's usage hint.
   */
  managedRouteIsOn: boolean;
  /**
   * Read for replies only, to tell whether the restricted model named in the text is the
   * subagent's or the chat's.
   */
  playtestSubagentModel: string;
}

export interface Card extends ErrorCardOptions {
  text: string;
}

/**
 * Only a card carries text. The other kinds are bare names, so whoever handles them has to supply
 * the wording.
 */
export type Failure =
  | { kind: 'card'; card: Card }
  | { kind: 'missing_session' | 'stale_plan_answer' | 'route_failure' | 'degeneration' };

export interface TurnError {
  text: string;
  /**
   * Two values are looked for, "claude_session_not_found" and "codex_auth_expired". Either one
   * settles its case without the text having to match.
   */
  code: string;
}

const CODEX_SETUP_MISSING_MESSAGE =
  'This request was routed to ChatGPT Codex, but Codex is not set up in Quorvex Studio. Open the AI Providers screen, finish ChatGPT Codex setup, then retry.';
const CODEX_PLAN_RETRY_NOTE =
  'This model is unavailable for your ChatGPT plan. Retry with GPT 5.6 Terra, which is available on ChatGPT Free and Go?';
const CODEX_PLAYTEST_SUBAGENT_PLAN_NOTE =
  'Your Codex Playtest Subagent setting is using a restricted model. On ChatGPT Free or Go, switch that setting to GPT 5.6 Terra in Settings and retry.';
const CLAUDE_OPUS_1M_NOTE = `Quorvex runs Claude models with the 1M context window, which may require Claude Max or eligible account access. Upgrade from ${CLAUDE_PRICING_URL}, or use Quorvex Credits or a GPT model instead.`;

/**
 * A 1M model missing from this list gets no upgrade note on a rate limit.
 */
const CLAUDE_1M_MODELS = ['claude-opus-5-5[1m]', 'claude-fable-5-1[1m]'];

/**
 * One shared object, handed out uncopied by both classifiers, so it must not be changed by those
 * who receive it.
 */
const CODEX_SETUP_CARD: Card = {
  text: CODEX_SETUP_MISSING_MESSAGE,
  cta: 'return_to_provider_setup',
  ctaProvider: 'codex',
};

const asCard = (card: Card): Failure => ({ kind: 'card', card });
const note = (noteMessage: string) => ({ noteTitle: NOTE_TITLE, noteMessage });

function signInCard(text: string, provider: ProviderId | null): Card {
  return { text, cta: 'return_to_login_screen', ctaProvider: provider ?? undefined };
}

function planRetryCard(text: string): Card {
  return {
    text: sanitizeCodexPlanRestrictedMessage(text),
    ...note(CODEX_PLAN_RETRY_NOTE),
    cta: 'switch_to_gpt56terra_codex_and_retry',
  };
}

/** An unknown provider counts as Claude. */
function canShowLocalProviderAuthCta(provider: ProviderId | null, turn: FailedTurn): boolean {
  // On a managed turn only a "quorvex" sign-in is offered; null is refused there like "claude" and
  // "codex".
  return provider === 'quorvex' || !turn.managed;
}

/**
 * False on a managed turn even when the provider matches, because there `provider` only tells
 * whose model it is.
 */
const ranOnOwn = (provider: SignInProvider, turn: FailedTurn) => turn.provider === provider && !turn.managed;
const ranOnClaude1M = (turn: FailedTurn) => ranOnOwn('claude', turn) && CLAUDE_1M_MODELS.includes(turn.model);

function isClaudeActionsAuthMessage(text: string, turn: FailedTurn): boolean {
  return (
    ranOnOwn('claude', turn) && (is.isExpiredClaudeOAuthError(text) || is.isClaudeLoginRequiredMessage(text))
  );
}

/** The credits that have run out are ours, so Claude's usage page is no help. */
function isOwnCreditLimit(text: string, turn: FailedTurn): boolean {
  return (turn.managed || turn.managedRouteIsOn) && is.isCreditLimitMessage(text);
}

/** `sessionWasMissing`: Claude Code said so before the turn's own error came. */
export function classifyTurnError(error: TurnError, turn: FailedTurn, sessionWasMissing = false): Failure {
  const { text, code } = error;
  const isMissing =
    sessionWasMissing || code === 'claude_session_not_found' || is.isClaudeMissingSessionMessage(text);
  // A missing session on any other turn isn't final: it falls through and usually ends as a plain
  // card.
  if (isMissing && ranOnOwn('claude', turn)) return { kind: 'missing_session' };
  if (is.isStalePlanModeResponseError(text)) return { kind: 'stale_plan_answer' };
  if (is.isQuorvexEconomyRouteFailedMessage(text)) return { kind: 'route_failure' };
  // Has to come before the Claude check, which a managed Claude turn would pass too: "Insufficient
  // credits" would then be tagged as coming from Claude Code.
  if (isOwnCreditLimit(text, turn)) return asCard({ text });
  if (turn.provider === 'claude' && is.isCreditLimitMessage(text)) {
    return asCard({ text: formatClaudeCreditLimitMessage(text) });
  }
  return asCard(generalCard(error, turn));
}

function generalCard(error: TurnError, turn: FailedTurn): Card {
  const { text } = error;
  // Returns at once, whatever the turn's provider, and the fixed text replaces the error's own.
  if (is.isCodexCliMissingError(text)) return CODEX_SETUP_CARD;
  // From here the card is refined step by step, and a later step overrides the action of an
  // earlier one.
  let card = lapsedSignInCard(error, turn) ?? { text };
  // Builds a new card, so a sign-in action is dropped, but starts from `card.text` to keep a
  // prefix already added.
  if (turn.provider === 'codex' && is.isCodexPlanRestrictedModelError(text)) card = planRetryCard(card.text);
  if (ranOnClaude1M(turn) && is.isClaudeOpus1MRateLimitMessage(text))
    card = { ...card, ...note(CLAUDE_OPUS_1M_NOTE) };
  // Last, so reinstalling wins over any other action while the text and note remain.
  return is.isClaudeCliCrash(text) ? { ...card, cta: 'reinstall_claude_cli' } : card;
}

function lapsedSignInCard({ text, code }: TurnError, turn: FailedTurn): Card | null {
  const { returnToLoginProvider } = turn;
  if (isClaudeActionsAuthMessage(text, turn))
    return signInCard(ensureClaudeAuthErrorPrefix(text), returnToLoginProvider);
  // The code is enough by itself, even if the text says nothing of a sign-in.
  if (ranOnOwn('codex', turn) && (code === 'codex_auth_expired' || is.isCodexAuthError(text))) {
    return signInCard(ensureCodexAuthErrorPrefix(text), returnToLoginProvider);
  }
  // The checks above require the user's own account; those below don't, so managed turns are
  // stopped here.
  if (!canShowLocalProviderAuthCta(returnToLoginProvider, turn)) return null;
  if (is.isInvalidAuthenticationCredentialsError(text)) {
    // Claude's text stays untagged here, unlike in signInReply: the same 401 gives a tagged card
    // there.
    return signInCard(
      returnToLoginProvider === 'codex' ? ensureCodexAuthErrorPrefix(text) : text,
      returnToLoginProvider,
    );
  }
  return is.hasRefreshTokenPhrase(text) ? signInCard(text, returnToLoginProvider) : null;
}

/** Providers often fail in the words of a reply. Null for a text that is one: more is asked of it than of an error. */
export function classifyReply(text: string, turn: FailedTurn): Failure | null {
  if (is.isStalePlanModeResponseError(text)) return { kind: 'stale_plan_answer' };
  if (is.isCodexCliMissingError(text)) return asCard(CODEX_SETUP_CARD);
  const signIn = signInReply(text, turn);
  // Three outcomes: a card is shown, "reply" ends the search, and null lets the checks below go
  // on.
  if (signIn) return signIn === 'reply' ? null : asCard(signIn);
  if (ranOnClaude1M(turn) && is.isRateLimitReply(text)) return asCard({ text, ...note(CLAUDE_OPUS_1M_NOTE) });
  if (turn.provider === 'codex' && is.isCodexPlanRestrictedModelError(text)) {
    // A text naming 'gpt-5.5' while the subagent is set to "gpt-5.5" gets a note without a button,
    // since switching the chat's model wouldn't change that setting. With "gpt-6-sol" it gets the
    // retry card.
    const isSubagents = is.isCodexPlaytestSubagentPlanRestrictedError(text, turn.playtestSubagentModel);
    return asCard(isSubagents ? { text, ...note(CODEX_PLAYTEST_SUBAGENT_PLAN_NOTE) } : planRetryCard(text));
  }
  if (is.isDegenerationStopMessage(text)) return { kind: 'degeneration' };
  if (is.isRouteFailureReply(text)) return { kind: 'route_failure' };
  // Unlike an error, which always yields some card, a managed credit complaint remains a reply.
  if (turn.provider !== 'claude' || isOwnCreditLimit(text, turn)) return null;
  return is.isClaudeCreditLimitAssistantMessage(text)
    ? asCard({ text: formatClaudeCreditLimitMessage(text) })
    : null;
}

/** "reply" for a complaint about a sign-in that isn't the user's own. */
function signInReply(text: string, turn: FailedTurn): Card | 'reply' | null {
  // Tested before the opening words are, so these two Claude messages needn't start like a
  // provider error.
  if (isClaudeActionsAuthMessage(text, turn)) return signInCard(ensureClaudeAuthErrorPrefix(text), 'claude');
  // Keeps prose out: "The API says invalid authentication credentials when the key is wrong."
  // stops here.
  if (!is.startsLikeProviderError(text)) return null;
  if (ranOnOwn('codex', turn) && is.isCodexAuthError(text))
    return signInCard(ensureCodexAuthErrorPrefix(text), 'codex');
  if (is.isInvalidAuthenticationCredentialsError(text)) {
    const provider = turn.returnToLoginProvider;
    if (!canShowLocalProviderAuthCta(provider, turn)) return 'reply';
    const ensurePrefix = provider === 'codex' ? ensureCodexAuthErrorPrefix : ensureClaudeAuthErrorPrefix;
    // With no known provider the text goes untagged and the card names none.
    return signInCard(provider ? ensurePrefix(text) : text, provider);
  }
  if (!is.hasRefreshTokenPhrase(text)) return null;
  // Goes by the turn's provider, not `returnToLoginProvider` as the credentials check above does.
  return canShowLocalProviderAuthCta(turn.provider, turn) ? signInCard(text, turn.provider) : 'reply';
}
