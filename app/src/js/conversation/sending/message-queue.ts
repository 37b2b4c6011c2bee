/** Lists the prompts that wait for the visible chat's turn to end, above the composer. */

import type { PendingMessageUIApi, QueuedPrompt } from '../../core/contracts/conversation.ts';
import { cutText } from '../../core/cut-text.ts';
import type { Hub } from '../../core/hub.ts';
import { describeImageOnlyPrompt } from '../../core/text.ts';
import { el, findById } from '../../ui/dom.ts';

const MAX_LINE_LENGTH = 50;

export function describeQueuedPrompt({ content, images }: Pick<QueuedPrompt, 'content' | 'images'>): string {
  const text = content.trim();
  const count = images.length;
  const suffix = count === 0 ? '' : count === 1 ? ' + image' : ` + ${count} images`;
  const line = text ? text + suffix : describeImageOnlyPrompt(count);
  return line.length > MAX_LINE_LENGTH ? `${cutText(line, MAX_LINE_LENGTH)}...` : line;
}

export class PendingMessageUI implements PendingMessageUIApi {
  constructor(private readonly hub: Hub) {}

  updateIndicator(): void {
    this.hidePending();
    const queue = this.hub.messageQueues.get(this.hub.store.get('activeChatId') ?? '') ?? [];
    if (queue.length === 0) return;
    const lines = queue.map((prompt) => el('div', { class: 'queue-message' }, describeQueuedPrompt(prompt)));
    const attrs = { role: 'group', 'aria-label': 'Queued prompts' };
    // A long list scrolls, by the arrow keys too.
    const list = el('div', { id: 'queue-indicator', class: 'queue-container', tabIndex: 0, attrs }, lines);
    document.querySelector('.input-area')?.before(list);
  }

  private hidePending(): void {
    findById('queue-indicator')?.remove();
  }
}
