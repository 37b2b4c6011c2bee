import { joinPrompts } from '../../composer/prompt-drafts.ts';
import type { Hub } from '../../core/hub.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { Chat, ImageAttachment } from '../../core/records.ts';
import { findById } from '../../ui/dom.ts';

/**
 * Gives a prompt that could not be sent back to its chat's composer, before what has been written since: first what waits
 * behind it, which could not be sent either, then the composer's own text.
 */
export function returnPromptToComposer(hub: Hub, chat: Chat, text: string, images: ImageAttachment[]): void {
  const { id } = chat;
  const behind = hub.messageSender.takeWrittenPrompts(id);
  const pictures = [...images, ...behind.flatMap((prompt) => prompt.images), ...hub.getComposerImages(id)];
  if (pictures.length > 0) hub.composerImageStash.set(id, pictures);
  const input = isOnScreen(hub, id) ? findById('input-message', HTMLTextAreaElement) : null;
  const written = input?.value ?? hub.promptStash.get(id) ?? '';
  const draft = joinPrompts(text, ...behind.map(({ content }) => content), written);
  chat.promptsReturnedAt = Date.now();
  hub.stashPromptDraft(id, draft);
  if (!input) return;
  input.value = draft;
  hub.autoResizeTextarea(input);
  hub.renderComposerImagePreview();
  hub.updateSendButton();
}
