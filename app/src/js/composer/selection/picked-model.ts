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

/** The open chat is left: what no turn has used yet waits with its draft. */
export function keepPickedModel(hub: Hub, chat: Chat): void {
  const { modelProvider: provider, selectedModel: model } = hub;
  if (!isModelPickedFor(chat.id) || !provider || !model || isUnwritableChat(chat)) return;
  // What runs or waits meanwhile may be on another model, and make that the chat's.
  const isIdle = !hub.isChatProcessing(chat.id) && !hub.messageQueues.has(chat.id);
  if (isIdle && provider === chat.provider && model === chat.model) return;
  chat.pickedModel = { provider, model };
  hub.projectManager.markChatDirty(chat.id);
}

/** The chat becomes the open one. Null when its own model counts. */
export function takeUpPickedModel(hub: Hub, chat: Chat): Chat['pickedModel'] | null {
  const { modelProvider: provider, selectedModel: model } = hub;
  if (isModelPickedFor(chat.id) && provider && model) return { provider, model };
  const { pickedModel } = chat;
  if (!pickedModel) {
    remove(KEYS.modelPickedFor);
    return null;
  }
  set(KEYS.modelPickedFor, chat.id);
  delete chat.pickedModel;
  hub.projectManager.markChatDirty(chat.id);
  return pickedModel;
}
