/** Errors in the chat: the text, a note that may link to a provider's status page, and the way out. */
import type { ErrorCardOptions } from '../../core/contracts/timeline.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat } from '../../core/records.ts';
import { NOTE_TITLE, normalizeNoteLink } from '../../models/status-pages.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { readAloud, speak } from '../../ui/speak.ts';
import { enhanceMessageLinks } from '../list/links.ts';
import { appendLive } from '../list/message-list.ts';
import { addToTimeline } from '../list/timeline-writer.ts';
import { formatPlainText } from '../message-formatter.ts';
import { findNewestRequest } from '../turns/requests.ts';
import { createCardActions } from './card-actions.ts';
import { createDegenerationRecoveryElement, createRouteFailureElement } from './quiet-lines.ts';
import { retireRetryButtons } from './retry-button.ts';

export function addErrorMessageToChat(
  hub: Hub,
  error: string,
  chat: Chat | null,
  shouldUpdateUI: boolean,
  options: ErrorCardOptions,
): void {
  if (!chat) return;
  const { noteTitle, noteMessage, cta, ctaProvider, freshSessionOp, failedCompact } = options;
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
      ...(failedCompact && { failedCompact }),
      ...(cta && { promptId: findNewestRequest(chat.timeline ?? []).prompt?.id }),
    },
    chat,
  );
  if (!shouldUpdateUI || !item) return;
  const element = createErrorElement(hub, error, { ...options, id: item.id, liveRouteFailure: true });
  appendLive(hub, element);
  speak(`Error: ${readAloud(element)}`);
}

type ElementOptions = ErrorCardOptions & { id?: string; liveRouteFailure?: boolean };

export function createErrorElement(hub: Hub, error: string, options: ElementOptions): HTMLElement {
  const element = createBody(hub, error, options);
  if (options.id) element.dataset.timelineItemId = options.id;
  retireRetryButtons(hub, element);
  enhanceMessageLinks(hub, element);
  return element;
}

function createBody(hub: Hub, error: string, options: ElementOptions): HTMLElement {
  if (options.cta === 'retry_degeneration_recovery') return createDegenerationRecoveryElement(hub, error);
  if (options.cta === 'retry_quorvex_credits_route') {
    return createRouteFailureElement(hub, options, options.liveRouteFailure === true);
  }
  return el(
    'div',
    { class: 'message assistant error-entry' },
    el(
      'div',
      { class: 'message-content error-card' },
      el('div', { class: 'error-text' }, fromMarkup(formatPlainText(error))),
      createNote(options),
      createCardActions(hub, options),
    ),
  );
}

function createNote({ noteTitle, noteMessage, noteLink }: ErrorCardOptions): HTMLElement | null {
  const message = noteMessage?.trim();
  if (!message) return null;
  const link = normalizeNoteLink(noteLink);
  return el(
    'div',
    { class: 'error-note' },
    el('b', {}, fromMarkup(formatPlainText(noteTitle?.trim() || NOTE_TITLE))),
    ' ',
    fromMarkup(formatPlainText(message)),
    link && [' ', el('a', { href: link.href }, link.label)],
  );
}
