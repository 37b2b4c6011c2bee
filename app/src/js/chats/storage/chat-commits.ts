/** Describes one chat for its commit to the site. */
import type {
  ChatCommitDescriptor,
  ChatCommitMetadata,
  ChatCommitOverrides,
  LongText,
} from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { sanitizeChatForStorage } from './serialize-chat.ts';
import { WorkSlices } from './work-slices.ts';

/** The site's copy names its files by the ids as they are. */
export function getChatCommitPath(projectId: string, chatId: string): string {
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
  return { ...facts, quorvex_chat_file: { path, content: await indentedJson(chat) } };
}

const indent = (value: unknown, by: string): string =>
  (JSON.stringify(value, null, 2) ?? 'null').replaceAll('\n', `\n${by}`);

/** `JSON.stringify(chat, null, 2)` in steps that leave the page its turns. */
async function indentedJson(chat: Chat): Promise<LongText> {
  const slices = new WorkSlices();
  const parts: string[] = [];
  for (const [name, value] of Object.entries(sanitizeChatForStorage(chat))) {
    if (value === undefined) continue;
    parts.push(`${parts.length > 0 ? ',' : '{'}\n  ${JSON.stringify(name)}: `);
    if (!Array.isArray(value) || value.length === 0) {
      parts.push(indent(value, '  '));
      continue;
    }
    for (const [index, entry] of [...value].entries()) {
      if (slices.isOver) await slices.next();
      parts.push(`${index > 0 ? ',' : '['}\n    ${indent(entry, '    ')}`);
    }
    parts.push('\n  ]');
  }
  return [...parts, '\n}'];
}
