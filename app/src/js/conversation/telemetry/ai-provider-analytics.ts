/** Reports to the site how the turns of each AI provider go. Nobody waits for a report, and none disturbs a turn. */
import { accountOfChat } from '../../core/accounts.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type {
  AiProviderAnalyticsApi,
  EmitOptions,
  ProviderEvent,
  ProviderFailure,
  ReportedTurn,
} from '../../core/contracts/conversation.ts';
import { cutText } from '../../core/cut-text.ts';
import type { Hub } from '../../core/hub.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import type { TurnEnded } from '../../core/turn-events.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';
import { MSG } from '../../protocol/messages.ts';
import { getTargetProvider } from '../receiving/frame-context.ts';
import { type Fields, readFields } from '../receiving/payload.ts';
import { normalizeLabel, ProviderEvents } from './provider-events.ts';
import { normalizeStreamDiagnostics } from './stream-diagnostics.ts';
import { isBareThinkingHint, isStreamClosedError, readReplyText, showsOutput } from './turn-output.ts';
import { withoutKeys } from './without-keys.ts';

const LONG_THINKING_STOP_THRESHOLD_MS = 120_000;
const FIRST_OUTPUT_MAX_POST_ATTEMPTS = 3;
const MAX_ERROR_TEXT_LENGTH = 600;

/** What every event of a turn says about it. */
interface TurnFields {
  chat_id: string;
  turn_id: string;
  provider: string;
  model: string;
  route_priority: string;
  use_quorvex_credits: boolean;
  project_dir: string | null;
  source_mode: string | null;
}

interface PendingTurn {
  fields: TurnFields;
  startedAt: number;
  /** The report of the first output is posted, or on its way. */
  firstOutputEmitted: boolean;
  /** The first bare "Thinking" only says that the helper has the turn. */
  initialBareThinkingExcluded: boolean;
  hasShownOutput: boolean;
}

function describeTurn(turn: ReportedTurn): TurnFields {
  const { useQuorvexCredits = false } = turn;
  const projectDir = turn.projectDir?.trim() || null;
  return {
    chat_id: turn.chatId,
    turn_id: turn.turnId,
    provider: normalizeLabel(turn.provider),
    model: normalizeLabel(turn.model),
    route_priority: turn.routePriority ?? (useQuorvexCredits ? 'economy' : 'byo'),
    use_quorvex_credits: useQuorvexCredits,
    project_dir: projectDir,
    source_mode: turn.mode ?? (projectDir ? 'filesync' : 'sourcecontrol'),
  };
}

function shortenErrorText(text: string): string {
  const line = normalizeLabel(text, '');
  return line.length > MAX_ERROR_TEXT_LENGTH ? `${cutText(line, MAX_ERROR_TEXT_LENGTH - 1)}...` : line;
}

const wholeMs = (ms: number): number => Math.max(0, Math.round(ms));

export class AiProviderAnalytics implements AiProviderAnalyticsApi {
  private readonly events: ProviderEvents;
  private readonly pendingTurns: ChatMap<PendingTurn>;

  constructor(private readonly hub: Hub) {
    this.events = new ProviderEvents(hub);
    this.pendingTurns = new ChatMap(hub);
    hub.store.turns.observe((frame, chatId) => chatId && this.noteFrame(chatId, frame));
    hub.store.turns.onEnded((end) => this.finishTurn(end));
  }

  emit(event: ProviderEvent, options?: EmitOptions): boolean {
    return this.events.emit(event, options);
  }

  startTurn(turn: ReportedTurn): void {
    const { chatId, turnId, startedAt = 0 } = turn;
    if (!chatId || !turnId || this.pendingTurns.get(chatId)?.fields.turn_id === turnId) return;
    const fields = describeTurn(turn);
    this.pendingTurns.set(chatId, {
      fields,
      startedAt: startedAt > 0 ? startedAt : Date.now(),
      firstOutputEmitted: false,
      initialBareThinkingExcluded: false,
      hasShownOutput: false,
    });
    this.emit({
      ...fields,
      event_type: 'turn_started',
      source: 'desktop_turn_start',
      reason: 'turn_started',
      duration_ms: 0,
      threshold_ms: 0,
    });
  }

  trackProviderFail(failure: ProviderFailure): void {
    const { chatId, source, reason, errorText = '', thresholdMs = 0 } = failure;
    const turn = this.pendingTurns.get(chatId);
    const startedAt = turn?.startedAt ?? this.hub.processingStartedAt.get(chatId) ?? Date.now();
    this.emit({
      ...(turn?.fields ?? this.describeUnknownTurn(chatId, startedAt)),
      event_type: 'provider_fail',
      source,
      reason: withoutKeys(this.hub, reason),
      duration_ms: wholeMs(failure.durationMs ?? Date.now() - startedAt),
      threshold_ms: wholeMs(thresholdMs),
      // Keys are taken out before the text is cut: half a key would not be found.
      error_text: shortenErrorText(withoutKeys(this.hub, errorText)),
      diagnostics: normalizeStreamDiagnostics(failure.diagnostics),
    });
  }

  trackLongThinkingStop(chatId: string): void {
    const startedAt = this.hub.processingStartedAt.get(chatId);
    if (!startedAt || this.pendingTurns.get(chatId)?.hasShownOutput) return;
    const durationMs = Date.now() - startedAt;
    if (durationMs < LONG_THINKING_STOP_THRESHOLD_MS) return;
    this.trackProviderFail({
      chatId,
      source: 'user_stop_after_120s',
      reason: 'long_thinking_user_stopped',
      durationMs,
      thresholdMs: LONG_THINKING_STOP_THRESHOLD_MS,
    });
  }

  private noteFrame(chatId: string, frame: Received<InboundFrame>): void {
    if (frame.type === MSG.WORKING_HINT) this.noteWorkingHint(chatId, readFields(frame.content));
    else if (showsOutput(frame)) this.noteFirstOutput(chatId, frame.type);
    this.trackStreamClosedError(chatId, readReplyText(frame));
    if (frame.type !== MSG.CLAUDE_SESSION_NOTICE) return;
    const reason = readTrimmedText(readFields(frame.content).reason);
    if (reason) this.trackProviderFail({ chatId, source: 'claude_session', reason });
  }

  /** An error is taken from here: by the time its frame is observed, the chat's next turn may have begun. */
  private finishTurn({ chatId, reason, text }: TurnEnded): void {
    if (text && (reason === 'error' || reason === 'unsent')) {
      this.noteFirstOutput(chatId, 'error');
      this.trackStreamClosedError(chatId, text);
    }
    this.pendingTurns.delete(chatId);
  }

  private noteWorkingHint(chatId: string, hint: Fields): void {
    const turn = this.pendingTurns.get(chatId);
    if (!turn) return;
    turn.hasShownOutput = true;
    if (isBareThinkingHint(hint) && !turn.initialBareThinkingExcluded)
      turn.initialBareThinkingExcluded = true;
    else this.noteFirstOutput(chatId, 'working_hint');
  }

  private noteFirstOutput(chatId: string, reason: string): void {
    const turn = this.pendingTurns.get(chatId);
    if (!turn || turn.firstOutputEmitted) return;
    const durationMs = Date.now() - turn.startedAt;
    if (durationMs < 0) return;
    turn.hasShownOutput = true;
    turn.firstOutputEmitted = this.emit(
      {
        ...turn.fields,
        event_type: 'first_output',
        source: 'desktop_first_output',
        reason,
        duration_ms: wholeMs(durationMs),
        threshold_ms: 0,
      },
      {
        maxAttempts: FIRST_OUTPUT_MAX_POST_ATTEMPTS,
        // The turn's next output tries again.
        onFailure: () => {
          turn.firstOutputEmitted = false;
        },
      },
    );
  }

  private trackStreamClosedError(chatId: string, errorText: string): void {
    if (!isStreamClosedError(errorText)) return;
    this.trackProviderFail({
      chatId,
      source: 'stream_disconnect',
      reason: 'stream_closed_before_completion',
      errorText,
    });
  }

  /** A turn that this page didn't start, or that is over. */
  private describeUnknownTurn(chatId: string, startedAt: number): TurnFields {
    const { hub } = this;
    const chat = hub.store.getChatById(chatId) ?? hub.store.getActiveChat();
    const isManaged = accountOfChat(hub, chatId).choices?.useQuorvexCredits === true;
    return {
      chat_id: chatId,
      turn_id: `${chatId}:${startedAt}`,
      provider: getTargetProvider(hub, chat),
      model: normalizeLabel(chat?.model || hub.normalizeSelectedModel(hub.selectedModel)),
      route_priority: isManaged ? hub.getQuorvexCreditsRoutePriority() : 'byo',
      use_quorvex_credits: isManaged,
      project_dir: null,
      source_mode: null,
    };
  }
}
