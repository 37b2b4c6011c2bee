import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';

/** Saves a chat whose items were changed in place or taken out. Draws only what is on screen. */
export function saveChangedChat(hub: Hub, chatId: string, draw?: () => void): void {
  const chat = hub.store.getChatById(chatId);
  if (!chat) return;
  hub.saveChat(chat);
  if (draw && isOnScreen(hub, chatId)) draw();
}
