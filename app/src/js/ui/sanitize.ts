/** The one way for markup from outside (Markdown output, stored notes, frames) into the page. */
import createPurifier, { type Config, type DOMPurify } from 'dompurify';
import { cutText } from '../core/cut-text.ts';
import { replaceHtmlComments } from '../core/html-comments.ts';
import { asSafeMarkup, type SafeMarkup } from '../core/markup.ts';
import { el, fromMarkup } from './dom.ts';
import { showsAtOnce } from './picture-addresses.ts';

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

/** Any other class would lend a message the looks of the application's own dialogs and rows. */
const COLOURING_CLASS = /^(?:language|hljs|lua)-/;

/** What Markdown and the syntax highlighter produce, and nothing else. */
const KEPT_TAGS = [
  ...['p', 'br', 'hr', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'blockquote', 'ul', 'ol', 'li', 'pre', 'code'],
  ...['strong', 'b', 'em', 'i', 'del', 's', 'sup', 'sub', 'kbd', 'span', 'a', 'img', 'input'],
  ...['table', 'thead', 'tbody', 'tr', 'th', 'td'],
];

/** Inside their list or table these need no end tag. */
const SELF_ENDING_TAGS = ['p', 'li', 'thead', 'tbody', 'tr', 'th', 'td'];

/** Tags that carry code or another document go with their content; of any other element the text stays. */
const CODE_TAGS = ['script', 'style', 'iframe', 'frame', 'frameset', 'object', 'embed', 'applet', 'form'];

const ALLOWED = {
  ALLOWED_TAGS: KEPT_TAGS,
  ALLOWED_ATTR: Object.keys(ATTRIBUTES),
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  ALLOWED_URI_REGEXP: HARMLESS_ADDRESS,
  ADD_FORBID_CONTENTS: CODE_TAGS,
} satisfies Config;

const MAX_TASK_NAME_LENGTH = 200;

/** Whether the text begins with a tag that is an element although nothing closes it. A bare `<img>` is a word. */
export function standsAlone(text: string): boolean {
  return /^<(?:(?:br|hr)[\s/>]|(?:img|input)\s)/i.test(text);
}

/** A whole tag, or a `<` that begins none. */
const TAG = /<(?:(\/?)([a-z][\w:.-]*)(?:[\s/](?:[^<>"']|"[^"]*"|'[^']*')*)?>)?/gi;

/** Where the tags stand that open and close an element. */
function findPairedTags(html: string): Set<number> {
  const paired = new Set<number>();
  const openings = new Map<string, number[]>();
  for (const { 1: slash, 2: name, index } of html.matchAll(TAG)) {
    if (!name) continue;
    const open = openings.get(name.toLowerCase()) ?? [];
    openings.set(name.toLowerCase(), open);
    const opening = slash ? open.pop() : undefined;
    if (opening !== undefined) paired.add(opening).add(index);
    if (!slash) open.push(index);
  }
  return paired;
}

/**
 * The browser's parser lets a `<title>` or the `<Object>` of a type swallow all that follows. So before it reads them,
 * tags without a partner become text, and other foreign ones give up their content. Safety is the purifier's job.
 */
function keepTextOfTags(source: string): string {
  const html = replaceHtmlComments(source, '');
  const paired = findPairedTags(html);
  return html.replace(TAG, (tag, _slash, name: string | undefined, index: number) => {
    const kind = name?.toLowerCase() ?? '';
    if (SELF_ENDING_TAGS.includes(kind) || standsAlone(tag)) return tag;
    if (!paired.has(index)) return tag.replaceAll('<', '&lt;');
    return KEPT_TAGS.includes(kind) || CODE_TAGS.includes(kind) ? tag : '';
  });
}

function keepsAttribute(element: Element, name: string, value: string): boolean {
  if (!ATTRIBUTES[name]?.includes(element.nodeName)) return false;
  if (name === 'src' || name === 'href') return HARMLESS_ADDRESS.test(value);
  return name !== 'class' || value !== '';
}

/** The box of a task list only shows a state; any other field has no place in a message. */
function finishInput(input: Element): void {
  if (input.getAttribute('type') !== 'checkbox') {
    input.remove();
    return;
  }
  let task = '';
  for (
    let node = input.nextSibling;
    node && !/^(?:UL|OL|INPUT)$/.test(node.nodeName);
    node = node.nextSibling
  ) {
    task += node.textContent;
  }
  input.setAttribute('disabled', '');
  input.setAttribute('aria-label', cutText(task.trim(), MAX_TASK_NAME_LENGTH) || 'Task');
}

/** A picture that may not show at once becomes a link, which the purifier then reads like any other. */
function finishPicture(picture: Element): void {
  const source = picture.getAttribute('src');
  if (source !== null && !showsAtOnce(source, document.baseURI)) replaceByLink(picture, source);
}

export function replaceByLink(picture: Element, source: string): void {
  const name = picture.getAttribute('alt')?.trim() || source;
  // No link can stand in another one.
  if (picture.closest('a')) picture.replaceWith(name);
  else picture.replaceWith(el('a', { attrs: { href: source, title: picture.getAttribute('title') } }, name));
}

let purifier: DOMPurify | undefined;

function getPurifier(): DOMPurify {
  if (purifier) return purifier;
  purifier = createPurifier(window);
  purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
    if (attribute.attrName === 'class') {
      const names = attribute.attrValue.split(/\s+/);
      attribute.attrValue = names.filter((name) => COLOURING_CLASS.test(name)).join(' ');
    }
    if (!keepsAttribute(element, attribute.attrName, attribute.attrValue)) attribute.keepAttr = false;
  });
  purifier.addHook('afterSanitizeAttributes', (element) => {
    if (element.nodeName === 'INPUT') finishInput(element);
    else if (element.nodeName === 'IMG') finishPicture(element);
    // Long lines scroll, by the arrow keys too.
    else if (element.nodeName === 'PRE') element.setAttribute('tabindex', '0');
  });
  return purifier;
}

/** What the purifier completes or replaces, whatever its attributes. */
const FINISHED_TAGS = ['img', 'input'];

/** Tags that can do nothing: kept ones without attributes, and with those that Markdown gives to code and tables. */
const HARMLESS_TAGS = [
  `/?(?:${KEPT_TAGS.filter((tag) => !FINISHED_TAGS.includes(tag)).join('|')})`,
  'code class="language-[\\w-]*"',
  't[hd] align="(?:left|center|right)"',
];

const OTHER_TAG = new RegExp(`<(?!(?:${HARMLESS_TAGS.join('|')})>)`);

/** Gives the markup as text, for callers that pass it on. */
export function sanitizeHtml(html: string): SafeMarkup {
  const source = keepTextOfTags(html);
  // Most messages: the purifier would take most of the time that a long one needs to show, and change nothing else.
  if (source === html && !OTHER_TAG.test(html)) {
    return asSafeMarkup(html.replaceAll('<pre>', '<pre tabindex="0">'));
  }
  return asSafeMarkup(getPurifier().sanitize(source, ALLOWED));
}

/** Gives the markup as elements, ready to insert. */
export function sanitizedFragment(html: string): DocumentFragment {
  return fromMarkup(sanitizeHtml(html));
}
