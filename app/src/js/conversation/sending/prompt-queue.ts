/** Prompts that wait for their chat's turn to end. One leaves at a time. */
import type { NewQueuedPrompt } from '../../core/contracts/conversation.ts';
import type { Hub } from '../../core/hub.ts';
import type { QueuedPrompt } from '../../core/records.ts';
import type { RunningTurns } from './running-turns.ts';
import type { TurnRecords } from './turn-records.ts';

export const STALE_QUEUE_MS = 12 * 60 * 60_000;

/** A prompt without a time never expires. */
function isStale(prompt: QueuedPrompt, now: number): boolean {
  return Boolean(prompt.queuedAt) && now - prompt.queuedAt >= STALE_QUEUE_MS;
}

export class PromptQueue {
  constructor(
    private readonly hub: Hub,
    private readonly turns: TurnRecords,
    private readonly running: RunningTurns,
  ) {}

  add(chatId: string, prompt: NewQueuedPrompt): boolean {
    if (!chatId || (!prompt.content && prompt.images.length === 0)) return false;
    const queue = this.hub.messageQueues.get(chatId) ?? [];
    this.replace(chatId, [...queue, { ...prompt, queuedAt: prompt.queuedAt ?? Date.now() }]);
    return true;
  }

  pruneStaleQueuedMessages(chatId: string): void {
    const queue = this.hub.messageQueues.get(chatId);
    if (!queue) return;
    const now = Date.now();
    const kept = queue.filter((prompt) => !isStale(prompt, now));
    if (kept.length === queue.length) return;
    console.warn(`[QUEUE] Dropped ${queue.length - kept.length} old prompts of ${chatId}`);
    this.replace(chatId, kept);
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
    for (const [chatId, { isQueueOverdue }] of this.turns.entries()) if (isQueueOverdue) this.resume(chatId);
  }

  /** Without a connection the prompt is better off where it is, until the next one opens. */
  private resume(chatId: string): void {
    const isDue = this.isFree(chatId);
    const isConnected = this.hub.wsManager.state === 'open';
    this.turns.of(chatId).isQueueOverdue = isDue && !isConnected;
    if (isDue && isConnected) this.releaseNext(chatId);
  }

  /** Starts a turn with one waiting prompt: the preferred chat's, else that of the first chat that is free. */
  releaseNext(preferredChatId: string | null): void {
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
    this.pruneStaleQueuedMessages(chatId);
    return (
      !this.running.isRunning(chatId, 'process_next_queued') &&
      this.turns.of(chatId).queueHolds.size === 0 &&
      this.hub.messageQueues.has(chatId)
    );
  }

  private replace(chatId: string, queue: QueuedPrompt[]): void {
    if (queue.length > 0) this.hub.messageQueues.set(chatId, queue);
    else this.hub.messageQueues.delete(chatId);
    this.hub.updateQueueIndicator();
  }
}
