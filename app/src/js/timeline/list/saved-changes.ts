import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';

/** Saves a chat whose items were changed in place or taken out. Draws only what is on screen. */
export function saveChangedChat(hub: Hub, chatId: string, draw?: () => void): void {
  hub.projectManager.markChatDirty(chatId);
  hub.saveChats();
  if (draw && isOnScreen(hub, chatId)) draw();
}
