/**
 * What the user picks in the composer stays the open chat's until they pick anew: also over a restart, and while they look
 * at other chats, where it waits in the chat's record.
 */
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { getRaw, KEYS, remove, set } from '../../core/storage.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';

/** The model in the composer is now the user's own choice for the open chat. */
export function notePickedModel(hub: Pick<Hub, 'store'>): void {
  set(KEYS.modelPickedFor, hub.store.get('activeChatId') ?? '');
}

function isModelPickedFor(chatId: string): boolean {
  return getRaw(KEYS.modelPickedFor) === chatId;
}

/** The open chat is left: what no turn has used yet goes along with its draft. */
export function keepPickedModel(hub: Hub, chat: Chat): void {
  if (isUnwritableChat(chat)) return;
  const { modelProvider: provider, selectedModel: model } = hub;
  const isUnused = isModelPickedFor(chat.id) && (provider !== chat.provider || model !== chat.model);
  if (!isUnused && !chat.pickedModel) return;
  if (isUnused && provider && model) chat.pickedModel = { provider, model };
  else delete chat.pickedModel;
  hub.projectManager.markChatDirty(chat.id);
  hub.saveProjects();
}

/** The chat becomes the open one. Null when its own model counts. */
export function takeUpPickedModel(hub: Hub, chat: Chat): Chat['pickedModel'] | null {
  const { modelProvider: provider, selectedModel: model } = hub;
  if (isModelPickedFor(chat.id) && provider && model) return { provider, model };
  if (chat.pickedModel) set(KEYS.modelPickedFor, chat.id);
  else remove(KEYS.modelPickedFor);
  return chat.pickedModel ?? null;
}
