/** Sending a chat's last prompt again. */
import type { SendOptions } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { Chat, ImageAttachment, UserItem } from '../../core/records.ts';

export interface ResentPrompt {
  content: string;
  images: ImageAttachment[];
}

/** "Continue" where the Codex thread already holds the prompt and the beginning of its answer. */
export function promptToResend(chat: Chat): ResentPrompt | null {
  const timeline = chat.timeline ?? [];
  const index = timeline.findLastIndex(({ type }) => type === 'user');
  const prompt = timeline[index];
  if (prompt?.type !== 'user') return null;
  const hasReply = timeline
    .slice(index + 1)
    .some((item) => (item.type === 'assistant' || item.type === 'emit') && hasText(item.content));
  if (chat.codexThreadId?.trim() && chat.hasHistory === true && hasReply) {
    return { content: 'Continue', images: [] };
  }
  return originalPrompt(prompt);
}

function originalPrompt({ content, images = [] }: UserItem): ResentPrompt | null {
  const text = readText(content);
  return text || images.length > 0 ? { content: text, images } : null;
}

function hasText(content: unknown): boolean {
  return typeof content === 'string' && content.trim() !== '';
}

export function resendLastUserTurn(hub: Hub, chat: Chat, options: SendOptions = {}): boolean {
  const prompt = promptToResend(chat);
  if (!prompt) return false;
  const provider = hub.getChatProvider(chat, hub.modelProvider ?? '');
  return hub.messageSender.sendContentToChat(prompt.content, chat, true, prompt.images, {
    executionProvider: provider,
    executionModel: hub.coerceModelForProvider(provider, chat.model || hub.selectedModel || ''),
    displayContent: prompt.content,
    transportContent: prompt.content,
    ...options,
  });
}
