/**
 * The window shows a moment before the chats are loaded. Whoever presses "New chat" in that moment can write and send
 * at once; the chat itself is created when there is a project to put it in.
 */
import type { MessageSenderApi } from '../core/contracts/conversation.ts';
import { byId, closestToTarget } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { showChatScreen } from '../ui/screens.ts';

const NEW_CHAT_BUTTONS = '#btn-new-chat, #btn-start-chat';

interface ChatMaker {
  createNewChat(): unknown;
  readonly messageSender: Pick<MessageSenderApi, 'send'>;
}

/** Gives the function to call when the chats are there. */
export function offerEarlyChat(hub: ChatMaker): () => void {
  const input = byId('input-message', HTMLTextAreaElement);
  let isWanted = false;
  /** The prompt as it was when the user sent it; who writes on has not finished it. */
  let sent = '';

  function onClick(event: MouseEvent): void {
    if (!closestToTarget(event, NEW_CHAT_BUTTONS)) return;
    // The button's own handler would find no project yet.
    event.stopPropagation();
    isWanted = true;
    showChatScreen();
    input.focus();
  }

  function onKey(event: KeyboardEvent): void {
    if (!isWanted || event.target !== input || event.key !== 'Enter' || event.shiftKey || isComposing(event))
      return;
    // The composer's own handler, if it is bound by now, would find no chat yet.
    event.preventDefault();
    event.stopPropagation();
    sent = input.value;
  }

  document.addEventListener('click', onClick, { capture: true });
  document.addEventListener('keydown', onKey, { capture: true });
  return () => {
    document.removeEventListener('click', onClick, { capture: true });
    document.removeEventListener('keydown', onKey, { capture: true });
    if (!isWanted) return;
    const isSent = sent !== '' && input.value === sent;
    hub.createNewChat();
    if (isSent) hub.messageSender.send({ mode: 'steer' });
  };
}
