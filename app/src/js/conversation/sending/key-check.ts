import { accountOfChat } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { isKeyRefused } from '../../setup/sign-in/api-validation.ts';

const KEY_REFUSED = 'Your API key is invalid. Please double check.';
export const KEY_CHANGED =
  'Your API key changed while this message was waiting, so it was not sent. Please send it again.';

/** Whether the chat's account may be asked to pay. If not, the user is told what to do about its key. */
export function mayUseKeyOf(hub: Hub, chat: Chat): boolean {
  const { key } = accountOfChat(hub, chat.id);
  if (!key) hub.showApiKeyReminder();
  else if (isKeyRefused(key)) hub.showApiKeyReminder(KEY_REFUSED);
  else return true;
  return false;
}
