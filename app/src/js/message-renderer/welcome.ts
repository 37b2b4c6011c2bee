import { findById } from '../ui/dom.ts';

/** The overlay of a chat that holds nothing yet. */
export function updateChatWelcome(show: boolean): void {
  findById('chat-welcome')?.classList.toggle('hidden', !show);
}
