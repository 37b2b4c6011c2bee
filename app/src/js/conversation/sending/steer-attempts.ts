/** Steers that the helper has not settled, so that its answer finds the exact text that was sent. */
import type { SteerAnswer } from '../../core/contracts/conversation.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import type { ImageAttachment, ProviderId } from '../../core/records.ts';

export const STALE_STEER_ATTEMPT_MS = 10 * 60_000;
export const MAX_PENDING_STEER_ATTEMPTS = 200;

export interface SteerAttempt {
  chatId: string;
  requestId: string;
  clientSentAtMs: number;
  /** Id of the prompt whose bubble shows the steer. */
  promptId?: string;
  content: string;
  images: ImageAttachment[];
  executionProvider: ProviderId;
  executionModel: string;
  /** A rejected steer stays, so that a repeated rejection is known for one. */
  state: 'pending' | 'queued' | 'rejected';
}

export class SteerAttempts {
  private pendingSteerAttempts: SteerAttempt[] = [];

  add(attempt: SteerAttempt): void {
    this.prunePendingSteerAttempts(attempt.clientSentAtMs);
    this.pendingSteerAttempts.push(attempt);
  }

  remove(attempt: SteerAttempt): void {
    this.pendingSteerAttempts = this.pendingSteerAttempts.filter((known) => known !== attempt);
  }

  /** Finds a steer by the request's id; an older helper echoes only the stamp, which must then mean a single steer. */
  findPendingSteerAttempt(answer: SteerAnswer, now: number): SteerAttempt | null {
    this.prunePendingSteerAttempts(now);
    const ofChat = this.pendingSteerAttempts.filter(
      ({ chatId }) => chatId === readTrimmedText(answer.session_id),
    );
    const requestId = readTrimmedText(answer.request_id);
    if (requestId) return ofChat.find((attempt) => attempt.requestId === requestId) ?? null;
    const stamp = String(answer.client_sent_at_ms ?? '').trim();
    const matching = ofChat.filter(({ clientSentAtMs }) => String(clientSentAtMs) === stamp);
    return matching.length === 1 ? (matching[0] ?? null) : null;
  }

  private prunePendingSteerAttempts(now: number): void {
    this.pendingSteerAttempts = this.pendingSteerAttempts
      .filter(({ clientSentAtMs }) => now - clientSentAtMs < STALE_STEER_ATTEMPT_MS)
      .slice(-MAX_PENDING_STEER_ATTEMPTS);
  }
}
