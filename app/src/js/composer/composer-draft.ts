/** Text and pictures in a chat's composer, whether the chat is on screen or not. */
import type { Hub } from '../core/hub.ts';
import { isOnScreen } from '../core/on-screen.ts';
import type { ImageAttachment } from '../core/records.ts';
import { findById } from '../ui/dom.ts';

export interface ComposerDraft {
  text: string;
  images: ImageAttachment[];
}

function findInput(hub: Hub, chatId: string): HTMLTextAreaElement | null {
  return isOnScreen(hub, chatId) ? findById('input-message', HTMLTextAreaElement) : null;
}

export function readDraft(hub: Hub, chatId: string): ComposerDraft {
  const text = findInput(hub, chatId)?.value ?? hub.promptStash.get(chatId) ?? '';
  return { text, images: hub.getComposerImages(chatId) };
}

export function writeDraft(hub: Hub, chatId: string, { text, images }: ComposerDraft): void {
  if (images.length > 0) hub.composerImageStash.set(chatId, images);
  else hub.composerImageStash.delete(chatId);
  hub.stashPromptDraft(chatId, text);
  // Unlike what is being typed, the text may come from a record that is saved without it in a moment.
  if (hub.promptStashDirtyFlag) hub.savePromptStash();
  const input = findInput(hub, chatId);
  if (!input) return;
  input.value = text;
  hub.renderComposerImagePreview();
  hub.updateSendButton();
}
