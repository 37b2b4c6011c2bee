import { joinPrompts } from '../../composer/prompt-drafts.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, ImageAttachment } from '../../core/records.ts';
import { findById } from '../../ui/dom.ts';

/** Gives a prompt that could not be sent back to its chat's composer, before what has been written there since. */
export function returnPromptToComposer(hub: Hub, chat: Chat, text: string, images: ImageAttachment[]): void {
  const { id } = chat;
  hub.composerImageStash.set(id, [...images, ...hub.getComposerImages(id)]);
  const input = isOnScreen(hub, id) ? findById('input-message', HTMLTextAreaElement) : null;
  const written = input?.value ?? hub.promptStash.get(id) ?? '';
  const draft = joinPrompts(text, written);
  hub.stashPromptDraft(id, draft);
  if (!input) return;
  input.value = draft;
  hub.autoResizeTextarea(input);
  hub.renderComposerImagePreview();
  hub.updateSendButton();
}
