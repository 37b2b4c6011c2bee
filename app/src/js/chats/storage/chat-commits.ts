/** Describes one chat for its commit to the site. */
import type {
  ChatCommitDescriptor,
  ChatCommitMetadata,
  ChatCommitOverrides,
} from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, TimelineItem } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { fieldsOf, sanitizeChatForStorage } from './serialize-chat.ts';

/** The site's copy names its files by the ids as they are. */
function getChatCommitPath(projectId: string, chatId: string): string {
  return `projects/${projectId}/chats/${chatId}.json`;
}

/**
 * Gathers the facts of a chat, with the overrides going before what the chat and its project say.
 * The result is null if the chat is neither given as deleted nor in the store.
 */
export function buildChatCommitMetadata(
  hub: Hub,
  chatId: string,
  overrides: ChatCommitOverrides = {},
): ChatCommitMetadata | null {
  const chat = overrides.deletedChat ?? hub.store.getChatById(chatId);
  if (!chat) return null;
  const { projectId } = overrides;
  // A given id is searched for as it is; otherwise the project is the one that holds the chat.
  const project = hub.projects.find(({ id, chats }) =>
    projectId ? id === projectId : chats.some((candidate) => candidate.id === chatId),
  );
  const { projectDir, claudeSessionId, codexThreadId } = overrides;
  return {
    chatId,
    projectId: projectId || project?.id || 'default',
    projectDir: projectDir === undefined ? project?.workingDir || null : projectDir,
    provider: hub.normalizeModelProvider(overrides.provider || chat.provider || hub.modelProvider),
    claudeSessionId: claudeSessionId === undefined ? chat.claudeSessionId || null : claudeSessionId,
    codexThreadId: codexThreadId === undefined ? chat.codexThreadId || null : codexThreadId,
    deletedChat: overrides.deletedChat ?? null,
  };
}

export async function buildChatSyncDescriptor(
  hub: Hub,
  chatId: string,
  overrides: ChatCommitOverrides = {},
): Promise<ChatCommitDescriptor | null> {
  const metadata = buildChatCommitMetadata(hub, chatId, overrides);
  if (!metadata) return null;
  // The deleted chat is kept out of the descriptor, which carries its content only as the file.
  const { deletedChat, ...facts } = metadata;
  const chat = deletedChat ?? hub.store.getChatById(chatId);
  if (!chat) return null;
  // Has to come before the check and the fields below, which read the chat as it then stands. A
  // deleted chat is used as it was handed over.
  if (!deletedChat) await hub.projectManager.syncManager.ensureChatLoaded(chat, facts.projectId);
  // A placeholder in place of the chat would replace the site's good copy.
  if (isUnwritableChat(chat)) return null;
  const path = getChatCommitPath(facts.projectId, chatId);
  const fields = sentFieldsOf(chat);
  // The text is made piece by piece when asked for, and each call of `content` starts again from
  // the first field.
  return { ...facts, quorvex_chat_file: { path, content: () => indentedJson(fields) } };
}

/** What the user has not sent, or has taken back, stays on this computer. */
const UNSENT_FIELDS: ReadonlySet<string> = new Set<keyof Chat>(['unsentPrompts', 'editDraft', 'editBackup']);

function sentFieldsOf(chat: Chat): [string, unknown][] {
  // The timeline is built from the chat's own and replaces the sanitized one. Items are copied
  // where they change, so the chat keeps its drafts.
  const stored = { ...sanitizeChatForStorage(chat), timeline: chat.timeline?.map(withoutUnsentAnswers) };
  return fieldsOf(stored).filter(([name]) => !UNSENT_FIELDS.has(name));
}

function withoutUnsentAnswers(item: TimelineItem): TimelineItem {
  // Only an answered question keeps its answers. For others the fields set to undefined vanish in
  // the JSON.
  if (item.type !== 'ask_question' || item.status === 'answered') return item;
  return { ...item, answers: {}, answerSummary: undefined, draft: undefined };
}

/**
 * Moves a nested value to its depth by lengthening each line break. Breaks inside strings are
 * written as escapes, so only the layout changes. A value that JSON can't express becomes null.
 */
const indented = (value: unknown, lineStart: string): string =>
  (JSON.stringify(value, null, 2) ?? 'null').replaceAll('\n', lineStart);

/** `JSON.stringify(record, null, 2)`, with lists entry by entry. */
function* indentedJson(fields: [string, unknown][]): Generator<string> {
  // The fields id 'c' and tags ['x'] give `{`, `  "id": "c",`, `  "tags": [`, `    "x"`, `  ]` and
  // `}` on six lines. Each comma is written before the next entry, so no entry needs to know
  // whether it is the last.
  for (const [position, [name, value]] of fields.entries()) {
    yield `${position > 0 ? ',' : '{'}\n  ${JSON.stringify(name)}: `;
    // An empty list takes the other branch and becomes `[]`, as JSON.stringify writes it.
    if (Array.isArray(value) && value.length > 0) {
      for (const [index, item] of value.entries()) {
        yield `${index > 0 ? ',' : '['}\n    ${indented(item, '\n    ')}`;
      }
      yield '\n  ]';
    } else {
      yield indented(value, '\n  ');
    }
  }
  yield '\n}';
}
