/** What a chat shows when its turn fails: by an `error` frame, or in the words of a reply. */
import { accountOfChat } from '../../core/accounts.ts';
import type { SentOperation } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import { readRecord, readText } from '../../core/outside-values.ts';
import type { Chat } from '../../core/records.ts';
import {
  readSignInProvider,
  type SignInProvider,
  signInProviderOfModel,
} from '../../models/sign-in-provider.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';
import { DEGENERATION_RETRY_TEXT } from '../../timeline/error-cards/quiet-lines.ts';
import { findNewestRequest } from '../../timeline/turns/requests.ts';
import { isReplyItem } from '../../timeline/turns/turns.ts';
import { type FrameContext, getTargetProvider, type Recoveries } from '../receiving/frame-context.ts';
import { parseContent, readFields, readReply } from '../receiving/payload.ts';
import { endTurn, persistProviderSessionState } from '../receiving/turn-end.ts';
import { reportFailure } from '../telemetry/classified-failures.ts';
import { aside } from '../turn-closing.ts';
import {
  type Card,
  classifyReply,
  classifyTurnError,
  type FailedTurn,
  type Failure,
  type TurnError,
} from './classification.ts';
import { isClaudeMissingSessionMessage } from './detection-text.ts';
import { stripAppServerDebugNoise, tagClaudeUsageResetLine } from './error-wording.ts';
import { routeFailureCard } from './route-failure.ts';

const NO_REASON = 'The agent could not answer and gave no reason. Please try again.';

/** The content knows more than the frame's own `error`, unless it is a bare JSON value. */
export function readError({ content, error, error_code }: Received<InboundFrame>): TurnError {
  const own = readText(error);
  const isBareValue = parseContent(content) !== null && !readRecord(content);
  const inner = readReply(content, 'message', 'error');
  return {
    text: isBareValue ? own || inner : inner || own,
    code: readText(error_code) || readText(readFields(content).code),
  };
}

export function onError(hub: Hub, ctx: FrameContext, recoveries: Recoveries): void {
  const { msg, targetChatId: chatId } = ctx;
  const { freshSession } = recoveries;
  const { text: fullText, code } = readError(msg);
  const isFinal = code !== '' || readText(msg.error) !== '';
  if (chatId && !isFinal && hub.isChatProcessing(chatId) && isClaudeMissingSessionMessage(fullText)) {
    freshSession.noteEarlyLine(chatId, fullText);
    return;
  }
  const text = stripAppServerDebugNoise(fullText);
  endTurn(hub, ctx, 'error', fullText, (chat, request) => {
    const turn = describeFailedTurn(hub, chat, request);
    const earlyLine = freshSession.findEarlyLine(chat.id, request);
    const failure = classifyTurnError({ text, code }, turn, earlyLine !== null);
    // The report needs the reason, which the turn's own error may not name.
    const told = earlyLine && !isClaudeMissingSessionMessage(text) ? `${text}\n${earlyLine}` : text;
    aside(() => showFailure(hub, recoveries, failure, { chat, request, turn, text: told, code }));
    if (failure.kind !== 'missing_session') persistProviderSessionState(hub, ctx, chat, request);
  });
}

/** Shows an error of the chat's latest request, which is over already. */
export function showTrailingError(
  hub: Hub,
  recoveries: Recoveries,
  chat: Chat,
  request: SentOperation | null,
  error: TurnError,
): void {
  const shown = { ...error, text: stripAppServerDebugNoise(error.text) };
  const turn = describeFailedTurn(hub, chat, request);
  showFailure(hub, recoveries, classifyTurnError(shown, turn), { ...shown, chat, request, turn });
}

/** Marks what Claude Code says of the user's own limit. Others who write such a line mean something else. */
export function tagUsageReset(hub: Hub, ctx: FrameContext, text: string): string {
  const tagged = tagClaudeUsageResetLine(text);
  const chat = tagged === text ? null : ctx.getTargetChat();
  if (!chat) return text;
  const { provider, managed } = describeFailedTurn(hub, chat, hub.messageSender.getInFlightOp(chat.id));
  return provider === 'claude' && !managed ? tagged : text;
}

/** Whether the text was a failure and has been dealt with as one, so that no reply is to be written. */
export function handleSpecialAssistantText(
  hub: Hub,
  ctx: FrameContext,
  recoveries: Recoveries,
  text: string,
): boolean {
  const chat = ctx.getTargetChat();
  if (!chat) return false;
  const request = hub.messageSender.getInFlightOp(chat.id);
  const turn = describeFailedTurn(hub, chat, request);
  const failure = classifyReply(text, turn);
  if (!failure) return false;
  // The "done" that follows must not pass for a finished compact.
  hub.messageSender.consumePendingCodexCompact(chat.id);
  hub.messageRenderer.finalizeCompactionInChat(chat.id, false);
  showFailure(hub, recoveries, failure, { chat, request, turn, text, code: '' });
  hub.planModeManager.handleAssistantOutput(chat.id, text);
  return true;
}

/** Without it, a turn that has failed before its first word would look like one that had nothing to say. */
function describeSilentFailure(hub: Hub, { id, timeline }: Chat): string {
  const { since } = findNewestRequest(timeline ?? []);
  const hasSpoken = since.some((item) => item.type === 'error' || isReplyItem(item));
  return hasSpoken || hub.messageSender.wasLastRequestStopped(id) ? '' : NO_REASON;
}

interface Incident extends TurnError {
  chat: Chat;
  request: SentOperation | null;
  turn: FailedTurn;
}

function showFailure(hub: Hub, recoveries: Recoveries, failure: Failure, incident: Incident): void {
  const { chat, request } = incident;
  aside(() => reportFailure(hub, chat.id, failure, incident.text));
  function addCard({ text: reason, ...options }: Card): void {
    const failedCompact = request?.kind === 'compact';
    const text = reason || describeSilentFailure(hub, chat);
    if (text) hub.addErrorMessageToChat(text, chat, isOnScreen(hub, chat.id), { ...options, failedCompact });
  }
  switch (failure.kind) {
    case 'card':
      addCard(failure.card);
      return;
    case 'route_failure':
      addCard(routeFailureCard(incident.text, incident.turn.returnToLoginProvider));
      return;
    case 'degeneration':
      addCard({ text: DEGENERATION_RETRY_TEXT, cta: 'retry_degeneration_recovery' });
      recoveries.degeneration.scheduleDegenerationAutoRetry(chat.id);
      return;
    case 'missing_session':
      recoveries.freshSession.handleClaudeMissingSession(
        chat,
        request,
        incident.code === 'claude_session_not_found',
      );
      return;
    case 'stale_plan_answer':
      hub.planModeManager.handlePlanModeResponseDesynced(chat.id);
  }
}

/** The request describes the failed turn: the chat may have been moved to another provider while it ran. */
function describeFailedTurn(hub: Hub, chat: Chat, request: SentOperation | null): FailedTurn {
  const model = request?.model || chat.model || hub.selectedModel || '';
  const ranOn = request?.useQuorvexCredits ? hub.getProviderForModel(model) : request?.provider;
  const provider = ranOn ?? getTargetProvider(hub, chat);
  return {
    provider,
    model: hub.normalizeSelectedModel(model),
    returnToLoginProvider: getAuthCtaProvider(hub, model, provider),
    managed: request?.useQuorvexCredits ?? isManagedCreditsAuthMode(hub, chat),
    managedRouteIsOn: isOnManagedRoute(hub, chat),
    playtestSubagentModel: hub.normalizeCodexPlaytestSubagentModelPreference(hub.codexPlaytestSubagentModel),
  };
}

/** The route that the turn began on counts, whatever the control shows now. */
function isManagedCreditsAuthMode(hub: Hub, chat: Chat): boolean {
  return hub.getStoredTurnCreditsMode(chat.id) ?? isOnManagedRoute(hub, chat);
}

function isOnManagedRoute(hub: Hub, chat: Chat): boolean {
  return accountOfChat(hub, chat.id).choices?.useQuorvexCredits === true;
}

function getAuthCtaProvider(hub: Hub, model: string, fallback: string): SignInProvider | null {
  return signInProviderOfModel(model, hub.getProviderForModel(model)) ?? readSignInProvider(fallback);
}
