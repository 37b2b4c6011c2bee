import type { Hub } from './hub.ts';

/** Whether the chat is the open one. Its record is written in any case; only then is it drawn. */
export function isOnScreen(hub: Pick<Hub, 'store'>, chatId: string): boolean {
  return hub.store.get('activeChatId') === chatId;
}
