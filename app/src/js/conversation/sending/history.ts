/** The conversation so far as the helper gets it with a turn, for the case that the provider's session is gone. */

import { readText, readTrimmedText } from '../../core/outside-values.ts';
import { passOver } from '../../core/pass-over.ts';
import type { Chat, ProviderId, TimelineItem } from '../../core/records.ts';
import { describeImageOnlyPrompt } from '../../core/text.ts';
import type { HistoryMessage } from '../../protocol/frames.ts';

const MAX_RECONSTRUCTION_MESSAGES = 40;
const MAX_COMPACTED_RECONSTRUCTION_USERS = 12;
const MAX_COMPACTED_RECONSTRUCTION_MESSAGES = 2 * MAX_COMPACTED_RECONSTRUCTION_USERS;

export interface HistoryCandidate extends HistoryMessage {
  /** A step of the agent's work, told only while there is room for it. */
  toolHint?: boolean;
}

/** Where a Codex history begins: behind the last confirmed compact, unless a rewind has cut the timeline before it. */
export function reconstructionStartIndex(
  chat: Pick<Chat, 'codexCompactedTimelineIndex' | 'timeline'>,
): number {
  const index = Number(chat.codexCompactedTimelineIndex);
  return index > 0 && index <= (chat.timeline?.length ?? 0) ? index : 0;
}

function candidateOf(item: TimelineItem, provider: ProviderId): HistoryCandidate | null {
  switch (item.type) {
    case 'user': {
      const images = item.images?.length ?? 0;
      const content = readTrimmedText(item.content) || (images > 0 ? describeImageOnlyPrompt(images) : '');
      return content ? { role: 'user', content } : null;
    }
    case 'assistant':
    case 'emit':
      return { role: 'assistant', content: readText(item.content) };
    case 'status':
      if (provider === 'codex' || !item.text || item.text === 'Thinking') return null;
      return { role: 'assistant', content: `[Tool: ${item.text}]`, toolHint: true };
    case 'error':
    case 'thinking':
    case 'compaction':
    case 'diff':
    case 'playtest':
    case 'image':
    case 'render_gallery':
    case 'vfx_sheet':
    case 'blender_preview':
    case 'raw_html':
    case 'ask_question':
    case 'plan_review':
    case 'plan_enter':
      return null;
    default:
      passOver(item);
      return null;
  }
}

function newest<Item>(items: readonly Item[], count: number): Item[] {
  return count > 0 ? items.slice(-count) : [];
}

/** Keeps the newest of both sides: answers have half of the room to themselves, tool hints take what is left over. */
export function selectReconstructionMessages(
  candidates: readonly HistoryCandidate[],
  maxMessages = MAX_RECONSTRUCTION_MESSAGES,
  maxUsers = maxMessages,
): HistoryMessage[] {
  const users = candidates.filter(({ role }) => role === 'user');
  const answers = candidates.filter(({ role, toolHint }) => role === 'assistant' && !toolHint);
  const hints = candidates.filter(({ toolHint }) => toolHint);

  const reserve = Math.min(answers.length, Math.floor(maxMessages / 2));
  const keptUsers = newest(users, Math.min(maxUsers, maxMessages - reserve));
  const room = maxMessages - keptUsers.length;
  const keptAnswers = newest(answers, room);
  const kept = new Set([...keptUsers, ...keptAnswers, ...newest(hints, room - keptAnswers.length)]);
  return candidates
    .filter((candidate) => kept.has(candidate))
    .map(({ role, content }) => ({ role, content }));
}

export function buildHistory(
  chat: Pick<Chat, 'codexCompactedTimelineIndex' | 'timeline'>,
  provider: ProviderId,
): HistoryMessage[] {
  const start = provider === 'codex' ? reconstructionStartIndex(chat) : 0;
  const candidates = (chat.timeline ?? [])
    .slice(start)
    .map((item) => candidateOf(item, provider))
    .filter((candidate) => candidate !== null);
  const history =
    start > 0
      ? selectReconstructionMessages(
          candidates,
          MAX_COMPACTED_RECONSTRUCTION_MESSAGES,
          MAX_COMPACTED_RECONSTRUCTION_USERS,
        )
      : selectReconstructionMessages(candidates);
  if (history.length > 0) {
    const window = start > 0 ? ' (post-compaction window)' : '';
    console.log(
      `[SESSION] Including ${history.length} previous messages for the reconstruction fallback${window}`,
    );
  }
  return history;
}
