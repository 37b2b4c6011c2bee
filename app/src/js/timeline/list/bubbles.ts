/** Prompts and replies. */
import type { Hub } from '../../core/hub.ts';
import type { ImageAttachment, ReplyItem, UserItem } from '../../core/records.ts';
import { isChatScrollPinnedToBottom } from '../../ui/chat-scroll.ts';
import { el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { createSpeaker } from '../../ui/speak.ts';
import { drawMessage } from '../message-formatter.ts';
import { clearTrailingAssistantActionInfo, createReplyFooter, createUserFooter } from '../turns/footers.ts';
import { findTimelineIndexById } from '../turns/turns.ts';
import { showFromItsEnd } from './from-its-end.ts';
import { isPlanModeStatus, shouldInsertTurnSeparatorBefore } from './item-rules.ts';
import { enhanceMessageLinks } from './links.ts';
import { messageList } from './message-list.ts';
import { isImagePlaceholderText, normalizeRenderedUserContent } from './prompt-text.ts';

/**
 * The links are enhanced on the finished element, since they exist only once the message has been
 * drawn. `dir: 'auto'` lets each text choose its own direction.
 */
function createText(hub: Hub, className: string, text: string): HTMLElement {
  const element = el('div', { class: `${className} md`, dir: 'auto' }, drawMessage(text));
  enhanceMessageLinks(hub, element);
  return element;
}

/** `messageIndex` counts all of the chat's prompts and steers from 0. */
export function createUserBubble(hub: Hub, item: UserItem, messageIndex: number): HTMLElement {
  const images = Array.isArray(item.images) ? item.images : [];
  const text = normalizeRenderedUserContent(item.content);
  // Placeholder text is dropped only when there are images to show in its place. The footer gets
  // the same `shownText`, so the placeholder isn't handed on as text to copy either.
  const isOnlyImages = images.length > 0 && isImagePlaceholderText(text.trim());
  const shownText = isOnlyImages ? '' : text;
  // The variant becomes part of a class name, so ` Steer ` and `steer` have to end up the same. An
  // empty one adds no class.
  const variant = String(item.bubbleVariant ?? '')
    .trim()
    .toLowerCase();
  return el(
    'div',
    {
      class: `message user${variant && ` user-bubble-${variant}`}`,
      dataset: { timelineItemId: item.id, messageIndex },
    },
    createSpeaker('You'),
    el(
      'div',
      { class: 'message-wrapper' },
      el(
        'div',
        { class: 'message-content' },
        variant === 'steer' && icon('corner-down-right', { size: 14, class: 'steer-glyph' }),
        createImageGrid(hub, images),
        shownText.trim() && createText(hub, 'message-text', shownText),
      ),
    ),
    createUserFooter(hub, { messageIndex, timestamp: item.timestamp, copyText: shownText }),
  );
}

/**
 * Gives null when no image is usable, so that no empty grid is left in the bubble.
 */
function createImageGrid(hub: Hub, images: readonly ImageAttachment[]): HTMLElement | null {
  const thumbnails = images.flatMap((image, index) => {
    const { mime_type: type, data } = image ?? {};
    // Entries that are null, lack data or aren't of an image type are passed over without failing
    // the whole bubble.
    if (typeof type !== 'string' || typeof data !== 'string' || !data || !type.startsWith('image/'))
      return [];
    const source = `data:${type};base64,${data}`;
    // The number is the place in the item's list, counting skipped entries: if the first of two is
    // unusable, the other is still "Attached image 2".
    const alt = `Attached image ${index + 1}`;
    const open = () => hub.openImagePreview(source, alt);
    const picture = el('img', { src: source, alt, loading: 'lazy' });
    return el('button', { class: 'message-image-item', type: 'button', on: { click: open } }, picture);
  });
  return thumbnails.length > 0 ? el('div', { class: 'message-image-grid' }, thumbnails) : null;
}

/** The helper's notes on plan mode come as replies, but are none. */
function createPlanModeStatus(item: ReplyItem): HTMLElement {
  // Drawn like a finished activity row, with neither speaker nor footer, and as plain text instead
  // of a formatted message.
  return el(
    'div',
    { class: 'message assistant message-status status-done', dataset: { timelineItemId: item.id } },
    el(
      'div',
      { class: 'message-content status-content' },
      el('span', { class: 'status-text' }, item.content.trim()),
    ),
  );
}

export interface ReplyOptions {
  /** The reply closes its turn. */
  footer: boolean;
  /** The item that holds the turn's cost. */
  cost?: ReplyItem;
}

/**
 * `cost` falls back to the reply itself, for a turn whose cost isn't held by another item. It
 * matters only when `footer` is set.
 */
export function createReplyBubble(
  hub: Hub,
  item: ReplyItem,
  { footer, cost = item }: ReplyOptions,
): HTMLElement {
  // Decided before anything else, so such a note never gets a footer, even if the caller asks for
  // one. Items of type `emit` are never taken for notes.
  if (item.type === 'assistant' && isPlanModeStatus(item.content)) return createPlanModeStatus(item);
  // Null or undefined content gives an empty bubble, not the word "null".
  const content = typeof item.content === 'string' ? item.content : String(item.content ?? '');
  return el(
    'div',
    {
      class: ['message assistant', item.type === 'emit' && 'emit', footer && 'message-with-info']
        .filter(Boolean)
        .join(' '),
      dataset: { timelineItemId: item.id },
    },
    createSpeaker('Quorvex'),
    createText(hub, 'message-content', content),
    footer && createReplyFooter(hub, item, cost),
  );
}

/** A separator is only drawn: no timeline holds one. */
export function createTurnSeparatorElement(): HTMLElement {
  // `appendLiveReply` recognises a separator by the class `turn-separator`, so the two have to
  // change together.
  return el(
    'div',
    { class: 'message assistant turn-separator', attrs: { 'aria-hidden': true } },
    el('div', { class: 'turn-separator-line' }),
  );
}

/** A reply that arrives while its chat is on screen; it closes its turn until another one follows. */
export function appendLiveReply(hub: Hub, item: ReplyItem): void {
  const list = messageList();
  if (!list) return;
  const isStatus = item.type === 'assistant' && isPlanModeStatus(item.content);
  // The reply has to be in the active chat's timeline already, as the separator is decided from
  // its place there. With no active chat or an unknown id the index is -1, and the reply is added
  // without a separator.
  const timeline = hub.store.getActiveChat()?.timeline ?? [];
  const index = findTimelineIndexById(timeline, item.id);
  const followsWork = index >= 0 && shouldInsertTurnSeparatorBefore(timeline, index);
  // A separator that already ends the list serves this reply as well, so two never stand in a row
  // here.
  if (!isStatus && followsWork && !list.lastElementChild?.matches('.turn-separator')) {
    list.append(createTurnSeparatorElement());
  }
  // Done before the new bubble exists, so that only what earlier replies show is cleared. A plan
  // mode note doesn't close the turn and leaves it alone.
  if (!isStatus) clearTrailingAssistantActionInfo(hub, list);
  const bubble = createReplyBubble(hub, item, { footer: true });
  // Asked before the bubble is appended: its height would move the end of the chat away from a
  // reader who was there.
  if (isChatScrollPinnedToBottom()) showFromItsEnd(bubble);
  list.append(bubble);
  // Comes last, so that the new bubble and its separator are already in the list when the cap is
  // applied.
  hub.messageRenderer.enforceLiveMountedItemCap();
}
