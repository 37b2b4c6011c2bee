/**
 * Buttons that send a failed request again. Once a retry was answered or a newer request was sent they are off for good:
 * they would run what is done, or send the newer one.
 */
import type { Hub } from '../../core/hub.ts';
import { messageList } from '../list/message-list.ts';
import { canRetry } from '../turns/requests.ts';

const RETIRED_TITLE = 'The chat has gone on since. Send a new message to continue.';

export function asRetryButton(button: HTMLButtonElement): HTMLButtonElement {
  button.dataset.retry = 'offered';
  return button;
}

export function isRetired(button: HTMLButtonElement): boolean {
  return button.dataset.retry === 'retired';
}

export function retireRetryButtons(hub: Hub, root: Element | null = messageList()): void {
  const timeline = hub.store.getActiveChat()?.timeline ?? [];
  for (const button of root?.querySelectorAll<HTMLButtonElement>('[data-retry="offered"]') ?? []) {
    const cardId = button.closest<HTMLElement>('[data-timeline-item-id]')?.dataset.timelineItemId;
    const card = timeline.findLast(({ id }) => id === cardId);
    if (card?.type !== 'error' || canRetry(card, timeline)) continue;
    button.dataset.retry = 'retired';
    button.disabled = true;
    button.title = RETIRED_TITLE;
  }
}
