/** Chats that earlier versions branched from another one. */
import { readTrimmedText } from '../../core/outside-values.ts';
import type { Chat } from '../../core/records.ts';

const BRANCH_TITLE_SUFFIX = ' (branch)';

/** What the length limit of titles left of " (branch)". */
const CUT_BRANCH_TITLE_SUFFIX = ' (br...';

export interface BranchLabel {
  isBranch: boolean;
  title: string;
}

export function getChatBranchLabel(
  chat: Pick<Chat, 'title' | 'branchedFrom' | 'timeline' | 'createdAt'>,
): BranchLabel {
  const title = readTrimmedText(chat.title);
  const suffix = [BRANCH_TITLE_SUFFIX, CUT_BRANCH_TITLE_SUFFIX].find((ending) => title.endsWith(ending));
  if (!chat.branchedFrom && !(suffix && holdsOlderHistory(chat))) return { isBranch: false, title };
  return { isBranch: true, title: title.slice(0, title.length - (suffix?.length ?? 0)).trim() };
}

/** The first branches were plain copies: their history is older than they are. */
function holdsOlderHistory({ timeline, createdAt }: Pick<Chat, 'timeline' | 'createdAt'>): boolean {
  const first = timeline?.[0]?.timestamp ?? 0;
  return first > 0 && first < createdAt;
}
