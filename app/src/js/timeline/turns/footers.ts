/** The rows under messages: Copy, Edit, the time, and what a turn cost. */
import { accountOfChat } from '../../core/accounts.ts';
import type { Hub } from '../../core/hub.ts';
import type { ReplyItem, TurnCost, TurnCostMeta } from '../../core/records.ts';
import { readCostMeta, turnCostOf } from '../../models/turn-cost-meta.ts';
import { el } from '../../ui/dom.ts';
import { isFooterReplyItem } from '../list/item-rules.ts';
import { findTagged, messageList } from '../list/message-list.ts';
import { chargesOf, costOf } from './costs.ts';
import { createCopyButton, createMetaButton, createMetaTime } from './message-meta.ts';
import { formatTurnDuration } from './turn-duration.ts';
import { collectTurnReplyText, findTimelineIndexById, opensTurn } from './turns.ts';

const costFormat = new Intl.NumberFormat(undefined, { maximumFractionDigits: 3 });

export function formatQuorvexActionCost(cost: unknown = 0): string {
  const amount = Number(cost);
  return Number.isFinite(amount) ? costFormat.format(amount) : '0';
}

/** The meta of the chat's running turn, else that of its account's route. */
export function getCurrentActionCostMeta(hub: Hub, chatId = ''): TurnCostMeta {
  const { choices } = accountOfChat(hub, chatId);
  return { ...(hub.getStoredTurnActionCostMeta(chatId) ?? turnCostOf(choices?.useQuorvexCredits === true)) };
}

function getActionCostLabel(hub: Hub, cost: TurnCost): string {
  return cost.actionCostLabel?.trim() || (readCostMeta(cost) ?? hub.getTurnActionCostMeta()).actionCostLabel;
}

function createAssistantActionInfo(hub: Hub, reply: ReplyItem): HTMLElement | null {
  const used = chargesOf(reply).map(
    (charge) => `${formatQuorvexActionCost(costOf(charge))} ${getActionCostLabel(hub, charge)} used`,
  );
  if (used.length === 0) return null;
  const duration = formatTurnDuration(reply.actionDurationMs ?? 0);
  return el('span', { class: 'message-action-meta' }, [...used, duration].filter(Boolean).join(' · '));
}

/** `cost` is the item that holds the turn's cost: the reply itself, but in older chats maybe another. */
export function createReplyFooter(hub: Hub, reply: ReplyItem, cost: ReplyItem = reply): HTMLElement {
  const time = createMetaTime(reply.timestamp);
  const costLine = createAssistantActionInfo(hub, cost);
  const separator = el('span', { class: 'message-meta-sep', attrs: { 'aria-hidden': true } }, ' · ');
  return el(
    'div',
    { class: 'message-action-row message-meta-row' },
    createCopyButton('Copy reply', () => getReplyCopyText(hub, reply)),
    (time || costLine) &&
      el('span', { class: 'message-meta-text' }, time, time && costLine && separator, costLine),
  );
}

/** The whole run of replies that ends the turn, not only its last. */
function getReplyCopyText(hub: Hub, reply: ReplyItem): string {
  const timeline = hub.store.getActiveChat()?.timeline ?? [];
  return collectTurnReplyText(timeline, reply.id, isFooterReplyItem) || reply.content;
}

export function createUserFooter(
  hub: Hub,
  { messageIndex, timestamp, copyText }: { messageIndex: number; timestamp: number; copyText: string },
): HTMLElement {
  const edit = createMetaButton({
    icon: 'rewind',
    label: 'Edit from here',
    class: 'message-edit-btn',
    click: () => void hub.messageEditor.requestEdit(messageIndex),
  });
  return el(
    'div',
    { class: 'message-meta-row message-meta-row-user' },
    createMetaTime(timestamp),
    edit,
    createCopyButton('Copy message', () => copyText),
  );
}

/** Only a turn's newest reply keeps a footer. Looks back from `before`, or from the end, to the turn's prompt. */
export function clearTrailingAssistantActionInfo(
  hub: Hub,
  container: HTMLElement,
  before: Element | null = null,
): void {
  const timeline = hub.store.getActiveChat()?.timeline ?? [];
  let element = before ? before.previousElementSibling : container.lastElementChild;
  for (; element instanceof HTMLElement; element = element.previousElementSibling) {
    if (element.classList.contains('user')) {
      // A steer and a prompt look alike; their items tell them apart.
      const item = timeline[findTimelineIndexById(timeline, element.dataset.timelineItemId ?? '')];
      if (!item || opensTurn(item)) return;
    } else if (element.classList.contains('message-with-info')) {
      element.classList.remove('message-with-info');
      element.querySelector(':scope > .message-action-row')?.remove();
    }
  }
}

/** A reply above those drawn shows its cost once it is loaded. */
export function syncAssistantActionInfoInDom(hub: Hub, reply: ReplyItem): void {
  const list = messageList();
  const element = list && findTagged(list, 'data-timeline-item-id', reply.id);
  if (!list || element?.parentElement !== list) return;
  clearTrailingAssistantActionInfo(hub, list, element);
  element.querySelector(':scope > .message-action-row')?.remove();
  element.classList.add('message-with-info');
  element.append(createReplyFooter(hub, reply));
}
