/** Tells who drew an element that it has left the page, whoever removed it or something around it. */

const MARK = 'data-lifetime';

const lifetimes = new WeakMap<Element, AbortController>();
let observer: MutationObserver | null = null;

/**
 * Ask while drawing; the element needn't be on the page yet. The signal aborts in a microtask after the removal: an
 * element that was only moved lives on, and one that is drawn in its place exists already.
 */
export function elementLifetime(element: Element): AbortSignal {
  if (!observer) {
    observer = new MutationObserver(endRemoved);
    observer.observe(document, { childList: true, subtree: true });
  }
  const known = lifetimes.get(element)?.signal;
  // An element that was put back begins anew.
  if (known && !(known.aborted && element.isConnected)) return known;
  const lifetime = new AbortController();
  lifetimes.set(element, lifetime);
  element.setAttribute(MARK, '');
  return lifetime.signal;
}

function endRemoved(changes: MutationRecord[]): void {
  for (const { removedNodes } of changes) {
    for (const node of removedNodes) {
      if (!(node instanceof Element) || node.isConnected) continue;
      for (const element of [node, ...node.querySelectorAll(`[${MARK}]`)]) lifetimes.get(element)?.abort();
    }
  }
}
