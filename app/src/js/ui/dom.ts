/** How the page makes and finds elements. Text given to `el` always stays text. */

import type { CreatedId } from '../core/created-ids.ts';
import type { ElementId } from '../core/element-ids.ts';
import type { SafeMarkup } from '../core/markup.ts';

export type Child = Node | string | number | null | undefined | false;

/** Properties of the element itself whose value is plain (`title`, `type`, `value`, `disabled`, `tabIndex`, …). */
type PlainProperties<E> = {
  [Name in keyof E as Name extends 'innerHTML' | 'outerHTML' | 'srcdoc'
    ? never
    : E[Name] extends string | number | boolean | null
      ? Name
      : never]?: E[Name];
};

type Listeners<E> = {
  [Type in keyof HTMLElementEventMap]?: (event: HTMLElementEventMap[Type] & { currentTarget: E }) => void;
};

export type ElementOptions<E extends Element> = PlainProperties<E> & {
  class?: string;
  /** Written as attributes: `role`, `aria-label`, … A value of null or undefined leaves the attribute out. */
  attrs?: Readonly<Record<string, string | number | boolean | null | undefined>>;
  dataset?: Readonly<Record<string, string | number | boolean | null | undefined>>;
  /** Custom properties and styles that only code can know: `{ '--progress': '40%' }`. */
  style?: Readonly<Record<string, string>>;
  on?: Listeners<E>;
};

/**
 * el('button', { class: 'icon-btn', type: 'button', title: 'Close', on: { click: close } }, icon('x'))
 *
 * Children are nodes and texts, one by one or in lists; null, undefined and false are skipped.
 */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  options: ElementOptions<HTMLElementTagNameMap[Tag]> = {},
  ...children: readonly (Child | readonly Child[])[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  const { class: className, attrs = {}, dataset = {}, style = {}, on = {}, ...properties } = options;
  if (className) element.className = className;
  for (const [name, value] of Object.entries(attrs)) {
    if (value !== null && value !== undefined) element.setAttribute(name, String(value));
  }
  for (const [name, value] of Object.entries(dataset)) {
    if (value !== null && value !== undefined) element.dataset[name] = String(value);
  }
  for (const [name, value] of Object.entries(style)) element.style.setProperty(name, value);
  for (const [type, listener] of Object.entries(on)) {
    element.addEventListener(type, listener as EventListener);
  }
  element.append(...nodesOf(children));
  // After the children: the value of a select needs its options.
  Object.assign(element, definedOnly(properties));
  return element;
}

function nodesOf(children: readonly (Child | readonly Child[])[]): (Node | string)[] {
  return children
    .flat()
    .filter((child) => child !== null && child !== undefined && child !== false)
    .map((child) => (typeof child === 'number' ? String(child) : child));
}

function definedOnly(properties: object): object {
  return Object.fromEntries(Object.entries(properties).filter(([, value]) => value !== undefined));
}

/** Elements for markup that is known to be safe; `sanitizeHtml` makes it from anything else. */
export function fromMarkup(markup: SafeMarkup): DocumentFragment {
  // A template would take its markup in on a slower way, and a chat holds hundreds of them.
  const holder = document.createElement('div');
  holder.innerHTML = markup;
  const elements = document.createDocumentFragment();
  while (holder.firstChild) elements.append(holder.firstChild);
  return elements;
}

type ElementType<E extends HTMLElement> = abstract new () => E;

/** The element with this id, or null. One of another kind is a fault of the page and throws. */
export function findById(id: ElementId | CreatedId): HTMLElement | null;
export function findById<E extends HTMLElement>(id: ElementId | CreatedId, type: ElementType<E>): E | null;
export function findById(
  id: ElementId | CreatedId,
  type: ElementType<HTMLElement> = HTMLElement,
): HTMLElement | null {
  const element = document.getElementById(id);
  if (element && !(element instanceof type)) throw new Error(`#${id} is no ${type.name}`);
  return element;
}

/** An element of the page's markup, which always has it: byId('input-message', HTMLTextAreaElement). */
export function byId(id: ElementId): HTMLElement;
export function byId<E extends HTMLElement>(id: ElementId, type: ElementType<E>): E;
export function byId(id: ElementId, type: ElementType<HTMLElement> = HTMLElement): HTMLElement {
  const element = findById(id, type);
  if (!element) throw new Error(`The page has no #${id}`);
  return element;
}

/** The event's target or its nearest ancestor that fits the selector. */
export function closestToTarget(event: Event, selector: string): HTMLElement | null {
  return event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null;
}

/** Leaves a text that is there already: set again, it would be laid out anew and read out by a screen reader. */
export function setText(element: Element | null, text: string): void {
  if (element && element.textContent !== text) element.textContent = text;
}

export function setShown(id: ElementId, isShown: boolean): void {
  byId(id).classList.toggle('hidden', !isShown);
}

/** The buttons that had the focus when they were disabled. */
const unfocused = new WeakSet<HTMLButtonElement>();

/** The browser takes the focus from a button that is disabled. It comes back with the button if nobody has it by then. */
export function setDisabled(button: HTMLButtonElement, isDisabled: boolean): void {
  if (isDisabled && document.activeElement === button) unfocused.add(button);
  button.disabled = isDisabled;
  if (isDisabled || !unfocused.delete(button)) return;
  if (document.activeElement === document.body) button.focus({ preventScroll: true });
}
