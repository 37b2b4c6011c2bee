/** The list that the chat on screen is drawn in. */
import type { Hub } from '../../core/hub.ts';
import { findById } from '../../ui/dom.ts';

export const messageList = (): HTMLElement | null => findById('messages');

/** Ids come from stored chats, and may hold anything. */
export function findTagged(list: HTMLElement, attribute: string, id: string): HTMLElement | null {
  return list.querySelector<HTMLElement>(`[${attribute}="${CSS.escape(id)}"]`);
}

/** Appends what a running turn adds. A reader further up isn't moved. */
export function appendLive(hub: Hub, element: HTMLElement): void {
  const list = messageList();
  if (!list) return;
  list.append(element);
  hub.messageRenderer.enforceLiveMountedItemCap();
}
