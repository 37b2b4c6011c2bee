/** Chats that earlier versions branched from another one. */
import type { Chat } from '../core/records.ts';

export const BRANCH_TITLE_SUFFIX = ' (branch)';

export interface BranchLabel {
  isBranch: boolean;
  title: string;
}

export function isBranchTitle(title: string): boolean {
  return title.trim().endsWith(BRANCH_TITLE_SUFFIX);
}

export function getChatBranchLabel(
  chat: Pick<Chat, 'title' | 'branchedFrom' | 'timeline' | 'createdAt'>,
): BranchLabel {
  const title = typeof chat.title === 'string' ? chat.title.trim() : '';
  if (!chat.branchedFrom && !(isBranchTitle(title) && holdsOlderHistory(chat)))
    return { isBranch: false, title };
  const shown = isBranchTitle(title) ? title.slice(0, -BRANCH_TITLE_SUFFIX.length).trim() : title;
  return { isBranch: true, title: shown };
}

/** The first branches were plain copies: their history is older than they are. */
function holdsOlderHistory({ timeline, createdAt }: Pick<Chat, 'timeline' | 'createdAt'>): boolean {
  const first = timeline?.[0]?.timestamp ?? 0;
  return first > 0 && first < createdAt;
}
