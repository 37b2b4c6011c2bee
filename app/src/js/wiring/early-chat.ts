/**
 * The window shows a moment before the chats are loaded. Whoever presses "New chat" in that moment can write at once;
 * the chat itself is created when there is a project to put it in.
 */
import type { Hub } from '../core/hub.ts';
import { byId, closestToTarget } from '../ui/dom.ts';
import { showChatScreen } from '../ui/screens.ts';

const NEW_CHAT_BUTTONS = '#btn-new-chat, #btn-start-chat';

/** Gives the function to call when the chats are there. */
export function offerEarlyChat(hub: Hub): () => void {
  const input = byId('input-message', HTMLTextAreaElement);
  let isWanted = false;

  function onClick(event: MouseEvent): void {
    if (!closestToTarget(event, NEW_CHAT_BUTTONS)) return;
    // The button's own handler would find no project yet.
    event.stopPropagation();
    isWanted = true;
    showChatScreen();
    input.focus();
  }

  document.addEventListener('click', onClick, { capture: true });
  return () => {
    document.removeEventListener('click', onClick, { capture: true });
    if (isWanted) hub.createNewChat();
  };
}
