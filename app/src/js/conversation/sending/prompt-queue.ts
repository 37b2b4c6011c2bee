/** Prompts that wait for their chat's turn to end. One leaves at a time, and none before the helper is ready for it. */
import { findSlashCommand } from '../../composer/slash-commands.ts';
import type { NewQueuedPrompt } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import { randomId } from '../../core/random-id.ts';
import type { QueuedPrompt } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import type { TurnRecords } from './turn-records.ts';

/** What the user has written: neither a prompt of the application's own, nor a command, nor pictures alone. */
function isWritten({ content, isAutomatic }: QueuedPrompt): boolean {
  return !isAutomatic && content.trim() !== '' && !findSlashCommand(content);
}

export class PromptQueue {
  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
  ) {
    hub.store.turns.onEnded(({ chatId, reason, byFrame }) => {
      // What has kept one prompt from leaving would cost each of the others its place in the queue, one after another.
      if (byFrame || reason === 'unsent') return;
      // Code of the page that ends a turn may send its own prompt before the queue does. After a frame, the frame's
      // handler releases the next prompt.
      queueMicrotask(() => this.resume(chatId));
    });
  }

  add(chatId: string, prompt: NewQueuedPrompt): boolean {
    if (!chatId || (!prompt.content && prompt.images.length === 0)) return false;
    const queue = this.hub.messageQueues.get(chatId) ?? [];
    const promptId = prompt.promptId ?? randomId(9);
    this.replace(chatId, [...queue, { ...prompt, promptId, queuedAt: prompt.queuedAt ?? Date.now() }]);
    return true;
  }

  /** Takes out what the user has written. */
  takeWritten(chatId: string): QueuedPrompt[] {
    const queue = this.hub.messageQueues.get(chatId) ?? [];
    const written = queue.filter(isWritten);
    if (written.length > 0) {
      this.replace(
        chatId,
        queue.filter((prompt) => !isWritten(prompt)),
      );
    }
    return written;
  }

  hold(chatId: string): () => void {
    const { queueHolds } = this.turns.of(chatId);
    const hold = Symbol();
    queueHolds.add(hold);
    return () => {
      if (queueHolds.delete(hold)) queueMicrotask(() => this.resume(chatId));
    };
  }

  releaseOverdue(): void {
    for (const chatId of [...this.hub.messageQueues.keys()]) this.resume(chatId);
  }

  private resume(chatId: string): void {
    if (this.isFree(chatId)) this.releaseNext(chatId);
  }

  /** Starts a turn with one waiting prompt: the preferred chat's, else that of the first chat that is free. */
  releaseNext(preferredChatId: string | null): void {
    // The prompt is better off where it is: the next connection takes it up.
    if (!this.hub.wsManager.takesPrompts) return;
    const chatId = this.findFreeChat(preferredChatId);
    const [prompt, ...rest] = (chatId && this.hub.messageQueues.get(chatId)) || [];
    if (!chatId || !prompt) return;
    this.replace(chatId, rest);

    const chat = this.hub.store.getChatById(chatId);
    if (!chat) {
      console.warn('[QUEUE] Dropped a prompt of a chat that no longer exists:', chatId);
      this.releaseNext(null);
      return;
    }
    this.hub.messageSender.sendContentToChat(
      prompt.content,
      chat,
      prompt.skipAddMessage === true,
      prompt.images,
      {
        displayContent: prompt.displayContent,
        transportContent: prompt.transportContent,
        executionProvider: prompt.executionProvider,
        executionModel: prompt.executionModel,
        userBubbleVariant: prompt.userBubbleVariant,
        promptId: prompt.promptId,
        startsByItself: true,
      },
    );
  }

  private findFreeChat(preferredChatId: string | null): string | null {
    const waiting = [...this.hub.messageQueues.keys()];
    const inOrder = preferredChatId
      ? [preferredChatId, ...waiting.filter((chatId) => chatId !== preferredChatId)]
      : waiting;
    return inOrder.find((chatId) => this.isFree(chatId)) ?? null;
  }

  /** The chat has a prompt that may leave now. */
  private isFree(chatId: string): boolean {
    const chat = this.hub.store.getChatById(chatId);
    return (
      !(chat && isUnwritableChat(chat)) &&
      !this.hub.isChatProcessing(chatId) &&
      this.turns.of(chatId).queueHolds.size === 0 &&
      this.hub.messageQueues.has(chatId)
    );
  }

  private replace(chatId: string, queue: QueuedPrompt[]): void {
    if (queue.length > 0) this.hub.messageQueues.set(chatId, queue);
    else this.hub.messageQueues.delete(chatId);
    this.keepWritten(chatId, queue);
    this.hub.updateQueueIndicator();
  }

  /**
   * Keeps waiting prompts in the chat's own record, so that each stands there or in the timeline, whenever the
   * application ends.
   */
  private keepWritten(chatId: string, queue: QueuedPrompt[]): void {
    const { hub } = this;
    const chat = hub.store.getChatById(chatId);
    const unsent = queue.filter(isWritten).map(({ promptId, content }) => ({ id: promptId, text: content }));
    if (!chat || (unsent.length === 0 && !chat.unsentPrompts)) return;
    if (unsent.length > 0) chat.unsentPrompts = unsent;
    else delete chat.unsentPrompts;
    hub.projectManager.markChatDirty(chatId);
  }
}
