/** Errors in the chat: the text, and a note that may link to a provider's status page. */
import type { ErrorCardOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { normalizeNoteLink } from '../../models/status-pages.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { enhanceMessageLinks } from '../list/links.ts';
import { appendLive } from '../list/message-list.ts';
import { addToTimeline } from '../list/timeline-writer.ts';
import { formatPlainText } from '../message-formatter.ts';

const DEFAULT_NOTE_TITLE = '[Note from Quorvex]';

export function addErrorMessageToChat(
  hub: Hub,
  error: string,
  chat: Chat | null,
  isOnScreen: boolean,
  options: ErrorCardOptions,
): void {
  if (!chat) return;
  const { noteTitle, noteMessage, cta, ctaProvider, freshSessionOp } = options;
  const noteLink = normalizeNoteLink(options.noteLink);
  const item = addToTimeline(
    hub,
    {
      type: 'error',
      content: error,
      ...(typeof noteTitle === 'string' && { noteTitle }),
      ...(typeof noteMessage === 'string' && { noteMessage }),
      ...(noteLink && { noteLink }),
      ...(cta && { cta }),
      ...(ctaProvider && { ctaProvider }),
      ...(freshSessionOp && { freshSessionOp }),
    },
    chat,
  );
  if (isOnScreen && item) appendLive(hub, createErrorElement(hub, error, { ...options, id: item.id }));
}

export function createErrorElement(
  hub: Hub,
  error: string,
  options: ErrorCardOptions & { id?: string },
): HTMLElement {
  const card = el(
    'div',
    { class: 'message assistant error-entry', dataset: { timelineItemId: options.id } },
    el(
      'div',
      { class: 'message-content error-card' },
      el('div', { class: 'error-text' }, fromMarkup(formatPlainText(error))),
      createNote(options),
    ),
  );
  enhanceMessageLinks(hub, card);
  return card;
}

function createNote({ noteTitle, noteMessage, noteLink }: ErrorCardOptions): HTMLElement | null {
  const message = noteMessage?.trim();
  if (!message) return null;
  const link = normalizeNoteLink(noteLink);
  return el(
    'div',
    { class: 'error-note' },
    el('b', {}, fromMarkup(formatPlainText(noteTitle?.trim() || DEFAULT_NOTE_TITLE))),
    ' ',
    fromMarkup(formatPlainText(message)),
    link && [' ', el('a', { href: link.href }, link.label)],
  );
}
