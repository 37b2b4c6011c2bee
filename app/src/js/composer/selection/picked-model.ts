/** What the user picks in the composer stays there until they pick anew or open another chat: also over a restart. */
import type { Hub } from '../../core/hub.ts';
import { getRaw, KEYS, remove, set } from '../../core/storage.ts';

/** The model in the composer is now the user's own choice for the open chat. */
export function notePickedModel(hub: Pick<Hub, 'store'>): void {
  set(KEYS.modelPickedFor, hub.store.get('activeChatId') ?? '');
}

export function isModelPickedFor(chatId: string): boolean {
  return getRaw(KEYS.modelPickedFor) === chatId;
}

export function forgetPickedModel(): void {
  remove(KEYS.modelPickedFor);
}
