import type { Hub } from '../../core/hub.ts';
import { MSG } from '../../protocol/messages.ts';
import { isStalePlanModeResponseError } from '../errors/detection-text.ts';
import { readError } from '../errors/turn-errors.ts';
import { readStamp } from '../sending/late-confirmation.ts';
import type { FrameContext } from './frame-context.ts';

/**
 * An approved plan is sent as a prompt right behind its approval. The helper's refusal of the approval is an error without
 * a stamp: it answers no prompt, and must not end the turn that one has begun.
 */
export function isPlanRefusalBesideTurn(
  { messageSender }: Hub,
  chatId: string,
  { msg }: FrameContext,
): boolean {
  return (
    msg.type === MSG.ERROR &&
    readStamp(msg.client_sent_at_ms) === null &&
    isStalePlanModeResponseError(readError(msg).text) &&
    (messageSender.getInFlightOp(chatId) !== null || messageSender.isAwaitingRuntime(chatId))
  );
}
