import { readDraft, writeDraft } from '../../composer/composer-draft.ts';
import { joinPrompts } from '../../composer/prompt-drafts.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, ImageAttachment } from '../../core/records.ts';

/**
 * Gives a prompt that could not be sent back to its chat's composer, before what has been written since: first what waits
 * behind it, which could not be sent either, then the composer's own text.
 */
export function returnPromptToComposer(hub: Hub, chat: Chat, text: string, images: ImageAttachment[]): void {
  const behind = hub.messageSender.takeWrittenPrompts(chat.id);
  const draft = readDraft(hub, chat.id);
  writeDraft(hub, chat.id, {
    text: joinPrompts(text, ...behind.map(({ content }) => content), draft.text),
    images: [...images, ...behind.flatMap((prompt) => prompt.images), ...draft.images],
  });
}
