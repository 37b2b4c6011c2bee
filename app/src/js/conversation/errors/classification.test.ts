/*
 * Checks, from short sample strings, whether the text of a failed turn becomes a card, a bare kind
 * of failure or stays an ordinary reply. The turn fixtures build on one base, and a helper
 * flattens a result to a short string, so a table row is a text, a turn and what should come of
 * the two. Errors and replies go through different classifiers, and some texts stand in both
 * tables with different outcomes. The last block calls the wording helpers directly and compares
 * the strings they return.
 */
import { describe, expect, test, vi } from 'vitest';
import { classifyReply, classifyTurnError, type FailedTurn, type Failure } from './classification.ts';
import {
  sanitizeCodexPlanRestrictedMessage,
  stripAppServerDebugNoise,
  tagClaudeUsageResetLine,
} from './error-wording.ts';

/**
 * The model must stay one that the classifier lists as a 1M model, or the rate limit rows below
 * lose their "note".
 */
const claude: FailedTurn = {
  provider: 'claude',
  model: 'claude-opus-5-5[1m]',
  returnToLoginProvider: 'claude',
  managed: false,
  managedRouteIsOn: false,
  playtestSubagentModel: 'auto',
};
const codex: FailedTurn = {
  ...claude,
  provider: 'codex',
  model: 'gpt-6.1-sol',
  returnToLoginProvider: 'codex',
};
/**
 * The provider and the sign-in provider stay "claude", so a row that differs from its claude twin
 * differs through the two route flags alone.
 */
const managed: FailedTurn = { ...claude, managed: true, managedRouteIsOn: true };

const BAD_CREDENTIALS = 'Failed to authenticate. API Error: 401 Invalid authentication credentials';
const RESTRICTED = "The 'gpt-5.5' model is not supported when using Codex with a ChatGPT account.";

/** A failure in a few words: its kind, or its card's source tag, note and action. */
function summary(failure: Failure | null): string {
  // Null, which classifyReply gives for ordinary text, also takes this way out and reads "reply".
  if (failure?.kind !== 'card') return failure?.kind ?? 'reply';
  const { text, noteMessage, cta, ctaProvider } = failure.card;
  // The match array holds one element, so join writes it as the tag itself; a missing tag is null
  // and is filtered out. A card with nothing but untagged text leaves an empty list, hence
  // "plain".
  return (
    [/^\[From .*?\]/.exec(text), noteMessage && 'note', cta, ctaProvider].filter(Boolean).join(' ') || 'plain'
  );
}

// Pairs show what the turn changes: the missing session text restarts nothing on a managed turn
// and ends as a plain card. The last row holds a text that counts as degeneration in a reply but
// not in an error.
test.each([
  ['Something broke', claude, 'plain'],
  ['No conversation found with session ID: x', claude, 'missing_session'],
  ['No conversation found with session ID: x', managed, 'plain'],
  ['No pending plan mode tool call to respond to', codex, 'stale_plan_answer'],
  ['upstream: economy_route_failed', managed, 'route_failure'],
  ['You’ve hit your limit', claude, '[From Claude Code]'],
  ['HTTP status: 402', claude, '[From Claude Code]'],
  ['Script error in line 402', claude, 'plain'],
  ['Insufficient credits', managed, 'plain'],
  [
    '\u001b[31mNot logged in\u001b[0m · Please run /login',
    claude,
    '[From Claude Code] return_to_login_screen claude',
  ],
  [
    '403 Unable to verify organization membership',
    claude,
    '[From Claude Code] return_to_login_screen claude',
  ],
  ['403 Forbidden', claude, 'plain'],
  [BAD_CREDENTIALS, claude, 'return_to_login_screen claude'],
  [BAD_CREDENTIALS, codex, '[From Codex] return_to_login_screen codex'],
  [BAD_CREDENTIALS, managed, 'plain'],
  ['unexpected status 401 Unauthorized', codex, '[From Codex] return_to_login_screen codex'],
  ['The tool answered 401: unauthorized', codex, 'plain'],
  ['Codex CLI not found', claude, 'return_to_provider_setup codex'],
  ['It keeps crashing on launch (exit status 0xC0000005)', codex, 'reinstall_claude_cli'],
  [RESTRICTED, codex, 'note switch_to_gpt56terra_codex_and_retry'],
  ['Sorry, rate limit reached', claude, 'note'],
  ['Sorry, rate limit reached', managed, 'plain'],
  ['agent_loop_degenerated', codex, 'plain'],
])('the error "%s" (case %#)', (text, turn, expected) => {
  expect(summary(classifyTurnError({ text, code: '' }, turn))).toBe(expected);
});

// Most detectors are tried with a real complaint and with prose that merely uses its words. "Rate
// limit reached. Try later." earns a note, while "Rate limit reached warnings come from the
// DataStore." stays a reply. The two RESTRICTED rows differ only in the subagent setting: naming
// the same model as the text removes the retry action.
test.each([
  ['The NPC got stuck repeating the same action, so I gave it a timer.', codex, 'reply'],
  ['The AI got stuck repeating the same action, so I mended its states.', codex, 'reply'],
  ['The model got stuck repeating the same action because its animation loops.', codex, 'reply'],
  ['The model got stuck repeating the same action.', codex, 'degeneration'],
  ['Error: it got stuck repeating the same action', codex, 'degeneration'],
  ['Stopped (agent_loop_degenerated)', codex, 'degeneration'],
  ['When the DataStore says "rate limit reached", wait.', claude, 'reply'],
  ['Rate limit reached warnings come from the DataStore.', claude, 'reply'],
  ['Rate limit reached. Try later.', claude, 'note'],
  ['API Error: Rate limit reached', claude, 'note'],
  ['API Error: Rate limit reached', managed, 'reply'],
  ['The API says invalid authentication credentials when the key is wrong.', codex, 'reply'],
  [BAD_CREDENTIALS, claude, '[From Claude Code] return_to_login_screen claude'],
  [BAD_CREDENTIALS, managed, 'reply'],
  ['Store the refresh token on the server.', codex, 'reply'],
  ['Insufficient credits. Top up.', claude, '[From Claude Code]'],
  ['Insufficient credits. Top up.', managed, 'reply'],
  ['Insufficient credits now shows a red label.', claude, 'reply'],
  ['Not enough credits: the shop now says so in red.', claude, 'reply'],
  ['Not enough credits: please top up.', claude, '[From Claude Code]'],
  ["You've hit your limit · resets 3pm", claude, '[From Claude Code]'],
  ['Not enough credits: ```lua\nprint(1)\n```', claude, 'reply'],
  [RESTRICTED, { ...codex, playtestSubagentModel: 'gpt-5.5' }, 'note'],
  [RESTRICTED, { ...codex, playtestSubagentModel: 'gpt-6-sol' }, 'note switch_to_gpt56terra_codex_and_retry'],
  ['The shop now says "The economy is temporarily unavailable" when it cannot save.', managed, 'reply'],
  ['Economy is temporarily unavailable. Try again later.', managed, 'route_failure'],
  ['The shop now says "Standard is temporarily unavailable" when the car is sold.', managed, 'reply'],
  ['Standard is temporarily unavailable in the car shop until level 5, as you asked.', managed, 'reply'],
  ['Standard is temporarily unavailable.', managed, 'route_failure'],
])('the reply "%s" (case %#)', (text, turn, expected) => {
  expect(summary(classifyReply(text, turn))).toBe(expected);
});

describe('wording', () => {
  // Only a closing parenthesis with log output goes, and only after an app-server failure:
  // "(twice)" survives, as does a group at the start or one after "It broke".
  test.each([
    [
      'Codex app-server failed: no answer (2026-01-02T03:04:05.6Z ERROR core: x)',
      'Codex app-server failed: no answer',
    ],
    ['App-server failed (twice) (\u001b[31mWARN\u001b[0m codex::net x)', 'App-server failed (twice)'],
    ['(codex::net) app-server failed', '(codex::net) app-server failed'],
    ['It broke (codex::net)', 'It broke (codex::net)'],
  ])('%s', (text, shown) => {
    // Replaced before the call, so that whatever is logged there stays out of the test output.
    vi.spyOn(console, 'debug').mockImplementation(() => {});
    expect(stripAppServerDebugNoise(text)).toBe(shown);
  });

  test('only quoted model names are hidden', () => {
    // Letter case doesn't matter, and the first name is replaced although its quotes differ. The
    // name between a double and a single quote stays, and so does the bare one.
    expect(sanitizeCodexPlanRestrictedMessage(`'GPT-5.6-sol" "gpt-5.5' \`gpt-5.4\` gpt-5.4`)).toBe(
      `this model "gpt-5.5' this model gpt-5.4`,
    );
  });

  test('a reset line is tagged once', () => {
    // The last line guards against reading "3 am" out of "3 amps".
    const tagged = tagClaudeUsageResetLine('Limit\n  - Resets 3:30pm (UTC)\n- Resets 3 amps');
    // The tag goes in after the indent, which is kept. The usage address is matched loosely, so
    // changing it won't break this test.
    expect(tagged).toMatch(
      /^Limit\n {2}\[From Claude Code\] - Resets 3:30pm \(UTC\) Check usage at \S+\n- Resets 3 amps$/,
    );
    // A second pass must return the same string, so text that was already tagged can go through
    // again.
    expect(tagClaudeUsageResetLine(tagged)).toBe(tagged);
    // A reset time alone isn't enough: nothing here speaks of a limit, so the text comes back as
    // it was.
    const chest = 'The daily chest\n- Resets 12am UTC';
    expect(tagClaudeUsageResetLine(chest)).toBe(chest);
  });
});
