/** Steers that the helper has not settled, so that its answer finds the exact text that was sent. */
import type { SteerAnswer } from '../core/hub/conversation.ts';
import type { ImageAttachment, ProviderId } from '../core/records.ts';

export const STALE_STEER_ATTEMPT_MS = 10 * 60_000;
export const MAX_PENDING_STEER_ATTEMPTS = 200;

export interface SteerAttempt {
  chatId: string;
  requestId: string;
  clientSentAtMs: number;
  content: string;
  images: ImageAttachment[];
  executionProvider: ProviderId;
  executionModel: string;
  /** A rejected steer stays, so that a repeated rejection is known for one. */
  state: 'pending' | 'queued' | 'rejected';
}

function text(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

export class SteerAttempts {
  private attempts: SteerAttempt[] = [];

  add(attempt: SteerAttempt): void {
    this.prune(attempt.clientSentAtMs);
    this.attempts.push(attempt);
  }

  remove(attempt: SteerAttempt): void {
    this.attempts = this.attempts.filter((known) => known !== attempt);
  }

  /** By the request's id; an older helper echoes only the stamp, which must then mean a single steer. */
  find(answer: SteerAnswer, now: number): SteerAttempt | null {
    this.prune(now);
    const ofChat = this.attempts.filter(({ chatId }) => chatId === text(answer.session_id));
    const requestId = text(answer.request_id);
    if (requestId) return ofChat.find((attempt) => attempt.requestId === requestId) ?? null;
    const stamp = String(answer.client_sent_at_ms ?? '').trim();
    const matching = ofChat.filter(({ clientSentAtMs }) => String(clientSentAtMs) === stamp);
    return matching.length === 1 ? (matching[0] ?? null) : null;
  }

  private prune(now: number): void {
    this.attempts = this.attempts
      .filter(({ clientSentAtMs }) => now - clientSentAtMs < STALE_STEER_ATTEMPT_MS)
      .slice(-MAX_PENDING_STEER_ATTEMPTS);
  }
}
