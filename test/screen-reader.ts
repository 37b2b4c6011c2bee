/**
 * What a screen reader says by itself as the page changes. A live region that is atomic is read whole at each change, any
 * other only where something was added. A region that has just been shown is read only if it is an alert.
 */
import type { Page } from 'puppeteer-core';
import { expect } from 'vitest';

/** Begins to listen on the page as it stands; a reload ends it. */
export async function listen(page: Page): Promise<void> {
  await page.evaluate(() => {
    const REGIONS = '[aria-live], [role="status"], [role="alert"], [role="log"]';
    const ATOMIC_ROLES = ['status', 'alert'];
    const heard: string[] = [];
    const isShown = (element: Element) =>
      element.checkVisibility({ contentVisibilityAuto: true, visibilityProperty: true }) &&
      !element.closest('[aria-hidden="true"]');
    const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement);
    const textOf = (node: Node) =>
      // biome-ignore lint/performance/useDomNodeTextContent: only what is shown is read out
      (node instanceof HTMLElement ? node.innerText : (node.textContent ?? '')).replace(/\s+/g, ' ').trim();

    const shown = new WeakSet([...document.querySelectorAll(REGIONS)].filter(isShown));
    /** What is read for a change at this node, or null. */
    const readFor = (node: Node): Node | null => {
      const region = elementOf(node)?.closest(REGIONS);
      if (!region || region.getAttribute('aria-live') === 'off') return null;
      const role = region.getAttribute('role') ?? '';
      if (!shown.has(region) && role !== 'alert') return null;
      const said = elementOf(node)?.closest('[aria-atomic]');
      const atomic =
        said && region.contains(said)
          ? said.getAttribute('aria-atomic') === 'true'
          : ATOMIC_ROLES.includes(role);
      return atomic ? (said ?? region) : node;
    };
    new MutationObserver((changes) => {
      const read = new Set<Node>();
      for (const { type, target, addedNodes } of changes) {
        if (type === 'attributes') {
          const revealed = target instanceof Element ? [target, ...target.querySelectorAll(REGIONS)] : [];
          for (const region of revealed.filter(
            (each) => each.matches(REGIONS) && isShown(each) && !shown.has(each),
          )) {
            if (region.getAttribute('role') === 'alert') read.add(region);
          }
          continue;
        }
        for (const node of type === 'characterData' ? [target] : addedNodes) {
          const spoken = node.isConnected ? readFor(node) : null;
          if (spoken) read.add(spoken);
        }
      }
      for (const region of document.querySelectorAll(REGIONS)) {
        if (isShown(region)) shown.add(region);
        else shown.delete(region);
      }
      for (const node of read) {
        const element = elementOf(node);
        const text = element && isShown(element) ? textOf(node) : '';
        if (text) heard.push(text);
      }
    }).observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
    Object.assign(globalThis, { heard });
  });
}

/** Waits until these texts were said, and nothing else, since the last ones that were waited for. */
export async function expectToHear(page: Page, texts: unknown[]): Promise<void> {
  await expect.poll(() => page.evaluate('heard')).toEqual(texts);
  await page.evaluate(`heard.splice(0, ${texts.length})`);
}
