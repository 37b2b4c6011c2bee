/** What a frame shows of a turn, as far as the reports care. */
import { readText, readTrimmedText } from '../../core/outside-values.ts';
import type { InboundFrame, Received } from '../../protocol/frames.ts';
import { MSG } from '../../protocol/messages.ts';
import { normalizeThinkingContent } from '../../timeline/reasoning/thinking-block.ts';
import { parseContent, readReply } from '../receiving/payload.ts';
import { normalizeLabel } from './provider-events.ts';

const STREAM_CLOSED = /stream disconnected before completion|stream closed before response\.completed/i;

/** Hints and errors aside, which have rules of their own. */
export function showsOutput({ type, content, message }: Received<InboundFrame>): boolean {
  switch (type) {
    case MSG.COMMAND_OUTPUT:
    case MSG.SCRIPT_DIFF:
      return true;
    case MSG.AGENT_TEXT:
    case MSG.SUBAGENT_TEXT:
      return readReply(content, 'text') !== '';
    case MSG.EMIT:
      // Content without a known field is shown as it is.
      return Boolean(content);
    case MSG.THINKING:
      return normalizeThinkingContent(parseContent(content)) !== null;
    case MSG.PLAYTEST_RESULT:
      return (readReply(content, 'message') || readText(message)).trim() !== '';
    default:
      return false;
  }
}

/** A provider's failure often comes in the place of a reply. Empty for any other frame. */
export function readReplyText({ type, content }: Received<InboundFrame>): string {
  if (type === MSG.AGENT_TEXT) return readReply(content, 'text');
  return type === MSG.EMIT ? readReply(content, 'message', 'text') : '';
}

export function isBareThinkingHint({ label, detail, command }: Readonly<Record<string, unknown>>): boolean {
  return (
    normalizeLabel(label).toLowerCase() === 'thinking' &&
    !readTrimmedText(detail) &&
    !readTrimmedText(command)
  );
}

export function isStreamClosedError(text: string): boolean {
  return STREAM_CLOSED.test(text);
}
