import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';

/**
 * After items were changed in place or taken out: the queue of new items can't tell, so the whole chat is written. Draws
 * only what is on screen.
 */
export function saveChangedChat(hub: Hub, chatId: string, draw?: () => void): void {
  hub.projectManager.markChatForFullUpdate(chatId);
  hub.saveChats();
  if (draw && isOnScreen(hub, chatId)) draw();
}
