/** Describes one chat for its commit to the site. */
import type {
  ChatCommitDescriptor,
  ChatCommitMetadata,
  ChatCommitOverrides,
} from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { fieldsOf, sanitizeChatForStorage } from './serialize-chat.ts';

/** The site's copy names its files by the ids as they are. */
function getChatCommitPath(projectId: string, chatId: string): string {
  return `projects/${projectId}/chats/${chatId}.json`;
}

export function buildChatCommitMetadata(
  hub: Hub,
  chatId: string,
  overrides: ChatCommitOverrides = {},
): ChatCommitMetadata | null {
  const chat = overrides.deletedChat ?? hub.store.getChatById(chatId);
  if (!chat) return null;
  const { projectId } = overrides;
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
  const { deletedChat, ...facts } = metadata;
  const chat = deletedChat ?? hub.store.getChatById(chatId);
  if (!chat) return null;
  if (!deletedChat) await hub.projectManager.syncManager.ensureChatLoaded(chat, facts.projectId);
  // A placeholder in place of the chat would replace the site's good copy.
  if (isUnwritableChat(chat)) return null;
  const path = getChatCommitPath(facts.projectId, chatId);
  const fields = fieldsOf(sanitizeChatForStorage(chat));
  return { ...facts, quorvex_chat_file: { path, content: () => indentedJson(fields) } };
}

const indented = (value: unknown, lineStart: string): string =>
  (JSON.stringify(value, null, 2) ?? 'null').replaceAll('\n', lineStart);

/** `JSON.stringify(record, null, 2)`, with lists entry by entry. */
function* indentedJson(fields: [string, unknown][], lineStart = '\n'): Generator<string> {
  const [field, entry] = [`${lineStart}  `, `${lineStart}    `];
  for (const [position, [name, value]] of fields.entries()) {
    yield `${position > 0 ? ',' : '{'}${field}${JSON.stringify(name)}: `;
    if (name === 'editBackup' && value) {
      // The backup of an edit may hold nearly the whole chat.
      yield* indentedJson(fieldsOf(value), field);
    } else if (Array.isArray(value) && value.length > 0) {
      for (const [index, item] of value.entries()) {
        yield `${index > 0 ? ',' : '['}${entry}${indented(item, entry)}`;
      }
      yield `${field}]`;
    } else {
      yield indented(value, field);
    }
  }
  yield `${lineStart}}`;
}
