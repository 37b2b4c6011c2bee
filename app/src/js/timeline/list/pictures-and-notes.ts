/** Pictures, notes and answered questions of a timeline. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { AskQuestionItem, ImageItem, RawHtmlItem } from '../../core/records.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { sanitizedFragment } from '../../ui/sanitize.ts';
import { createThumbnail } from '../../ui/thumbnails.ts';
import { formatPlainText } from '../message-formatter.ts';
import { enhanceMessageLinks } from './links.ts';

/**
 * The label serves as both the picture's alternative text and the preview's title. A blender item
 * with caption " Front " gives "Blender render: Front"; any other source counts as a Studio
 * screenshot, and a blank caption leaves the label alone.
 */
export function createChatImageElement(hub: Hub, item: ImageItem): HTMLElement {
  const source = hub.normalizeLocalPreviewSrc(item.path);
  const caption = (item.caption ?? '').trim();
  const label = item.source === 'blender' ? 'Blender render' : 'Studio screenshot';
  const alt = caption ? `${label}: ${caption}` : label;
  return el(
    'figure',
    { class: 'message assistant chat-image-entry', dataset: { timelineItemId: item.id } },
    el(
      'button',
      {
        class: 'chat-image',
        type: 'button',
        attrs: { 'aria-label': `Open ${alt}` },
        on: {
          click(event) {
            // Keeps the click from reaching handlers on the elements around the picture.
            event.stopPropagation();
            hub.openImagePreview(source, alt);
          },
        },
      },
      createThumbnail(source, alt),
    ),
    caption && el('figcaption', { class: 'chat-image-caption' }, caption),
  );
}

/**
 * Looked up with the cleaned subtype, so a key must be lower case and use only letters, digits,
 * underscores and hyphens, or it would never match.
 */
const NOTE_ICONS: ReadonlyMap<string, IconName> = new Map([
  ['script_save_saved', 'check'],
  ['script_save_unsaved', 'triangle-alert'],
  ['skills_notice', 'triangle-alert'],
  ['claude_transcript_warning', 'triangle-alert'],
  ['plan_notice', 'arrow-up-right'],
]);

export function createRawHtmlElement(hub: Hub, item: RawHtmlItem): HTMLElement {
  // The result becomes part of a class name, so spaces and punctuation must go: " Plan Notice!"
  // turns into "plannotice", which matches no icon, while "PLAN_NOTICE" still finds its own.
  const subtype = (item.subtype ?? '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '');
  // Markup wins over text when both are present. HTML that is missing or only whitespace falls
  // back to the text, and a missing text gives an empty note.
  const hasMarkup = typeof item.html === 'string' && item.html.trim() !== '';
  const text = hasMarkup
    ? sanitizedFragment(item.html ?? '')
    : fromMarkup(formatPlainText(String(item.text ?? '')));
  // Links are handled on the finished content, so notes from markup and from plain text get the
  // same treatment.
  enhanceMessageLinks(hub, text);
  const sign = NOTE_ICONS.get(subtype);
  return el(
    'div',
    { class: 'message assistant raw-html-entry', dataset: { timelineItemId: item.id } },
    el(
      'div',
      { class: `message-content raw-html-content ${subtype && `raw-html-${subtype}`}`.trim() },
      sign && icon(sign, { size: 14, class: 'raw-html-icon' }),
      el('div', { class: 'raw-html-text md' }, text),
    ),
  );
}

export function createAnsweredSummary(item: AskQuestionItem): HTMLElement {
  // Anything but an array counts as no questions, and empty entries are dropped before their
  // fields are read.
  const questions = Array.isArray(item.questions) ? item.questions.filter(Boolean) : [];
  const pairs = questions.map(({ header, question = '' }) => {
    // Answers are keyed by the question's own text, so two questions with the same wording show
    // the same answer. The own-property check keeps a question worded like "constructor" from
    // picking up an inherited member; without an answer the pair reads "(no answer)".
    const answer = Object.hasOwn(item.answers ?? {}, question) ? item.answers[question] : '';
    return el(
      'div',
      { class: 'qw-answered-pair' },
      el('span', { class: 'qw-answered-q' }, `${readText(header) || 'Q'}:`),
      el('span', { class: 'qw-answered-a' }, `${readText(question)} → ${readText(answer) || '(no answer)'}`),
    );
  });
  return el('div', { class: 'qw-answered-summary', dataset: { timelineItemId: item.id } }, pairs);
}

/** The note in place of questions that nobody will answer any more. */
export function createCancelledNotice(item: AskQuestionItem): HTMLElement {
  // The status is shown word for word, so a status of "cancelled" reads "Questions cancelled".
  return el('div', { class: 'qw-cancelled-notice' }, `Questions ${item.status}`);
}
