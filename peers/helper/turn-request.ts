/*
 * Turns a frame whose fields may be missing or of the wrong type into one typed record: kind,
 * provider and flags are compared with literals, while text, numbers and checkpoints go through
 * the shared converters.
 */
import { asNumber, asRecord, asText, type Fields } from '../shared/values.ts';

/** What the agent needs of a turn or compact frame. */
export interface TurnRequest {
  kind: 'turn' | 'compact';
  prompt: string;
  chatId: string;
  provider: 'claude' | 'codex' | 'quorvex';
  model: string;
  apiKey: string;
  /** Empty: the game that is open in Studio. */
  projectDir: string;
  messageIndex: number;
  /**
   * Holds only for the literal `true` in `use_quorvex_credits`; the text 'true' or a 1 gives
   * false.
   */
  managed: boolean;
  autoPlaytest: boolean;
  imageCount: number;
  claudeSessionId: string;
  codexThreadId: string;
  turnCheckpoints: Fields;
  rewind: boolean;
  sentAtMs: number;
}

export function readTurnRequest(frame: Fields): TurnRequest {
  // An unknown or missing provider falls back to `codex`; the match is exact, so `Claude` with a
  // capital does too.
  const provider = frame.provider === 'claude' || frame.provider === 'quorvex' ? frame.provider : 'codex';
  return {
    kind: frame.type === 'compact' ? 'compact' : 'turn',
    prompt: asText(frame.prompt),
    chatId: asText(frame.session_id),
    provider,
    model: asText(frame.model),
    apiKey: asText(frame.api_key),
    projectDir: asText(frame.project_dir),
    messageIndex: asNumber(frame.message_index, 1),
    managed: frame.use_quorvex_credits === true,
    autoPlaytest: frame.auto_playtest === true,
    imageCount: Array.isArray(frame.images) ? frame.images.length : 0,
    claudeSessionId: asText(frame.claude_session_id),
    codexThreadId: asText(frame.codex_thread_id),
    turnCheckpoints: asRecord(frame.turn_checkpoints),
    rewind: frame.rewind === true,
    sentAtMs: asNumber(frame.client_sent_at_ms, 0),
  };
}
