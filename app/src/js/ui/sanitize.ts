/** The one way for markup from outside (Markdown output, stored notes, frames) into the page. */
import createPurifier, { type Config, type DOMPurify } from 'dompurify';
import { asSafeMarkup, type SafeMarkup } from '../core/markup.ts';
import { fromMarkup } from './dom.ts';

/** Which elements keep an attribute; every other attribute goes. */
const ATTRIBUTES: Readonly<Record<string, readonly string[]>> = {
  href: ['A'],
  src: ['IMG'],
  alt: ['IMG'],
  title: ['A', 'IMG'],
  class: ['CODE', 'SPAN'],
  start: ['OL'],
  align: ['TH', 'TD'],
  type: ['INPUT'],
  checked: ['INPUT'],
  disabled: ['INPUT'],
};

/** Links and pictures may name local files; the transcript decides what a click does. */
const HARMLESS_ADDRESS = /^(?!(?:javascript|vbscript):|data:(?!image\/))/i;

/** What Markdown and the syntax highlighter produce, and nothing else. */
const ALLOWED = {
  ALLOWED_TAGS: [
    ...['p', 'br', 'hr', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'blockquote', 'ul', 'ol', 'li', 'pre', 'code'],
    ...['strong', 'b', 'em', 'i', 'del', 's', 'sup', 'sub', 'kbd', 'span', 'a', 'img', 'input'],
    ...['table', 'thead', 'tbody', 'tr', 'th', 'td'],
  ],
  ALLOWED_ATTR: Object.keys(ATTRIBUTES),
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  ALLOWED_URI_REGEXP: HARMLESS_ADDRESS,
  // These go with their content, like scripts and styles; of any other unknown element the text stays.
  ADD_FORBID_CONTENTS: ['form', 'object', 'embed', 'applet', 'frame', 'frameset'],
} satisfies Config;

let purifier: DOMPurify | undefined;

function getPurifier(): DOMPurify {
  if (purifier) return purifier;
  purifier = createPurifier(window);
  purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
    const { attrName, attrValue } = attribute;
    const isAddress = attrName === 'href' || attrName === 'src';
    const keeps = ATTRIBUTES[attrName]?.includes(element.nodeName) ?? false;
    if (!keeps || (isAddress && !HARMLESS_ADDRESS.test(attrValue))) attribute.keepAttr = false;
  });
  purifier.addHook('afterSanitizeAttributes', (element) => {
    if (element.nodeName !== 'INPUT') return;
    // The box of a task list only shows a state; any other field has no place in a message.
    if (element.getAttribute('type') === 'checkbox') element.setAttribute('disabled', '');
    else element.remove();
  });
  return purifier;
}

/** As text, for callers that pass markup on. */
export function sanitizeHtml(html: string): SafeMarkup {
  return asSafeMarkup(getPurifier().sanitize(html, ALLOWED));
}

/** As elements, ready to insert. */
export function sanitizedFragment(html: string): DocumentFragment {
  return fromMarkup(sanitizeHtml(html));
}
