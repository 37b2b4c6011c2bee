/** What axe-core finds on the page as it stands. It is put into the page from here and is no part of a build. */
import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { Page } from 'puppeteer-core';

/** Commands and tests run in the root of the checkout. */
const AXE = resolve('node_modules', 'axe-core', 'axe.min.js');

/** Markup that is meant as it is: for a rule of axe-core, the only elements that may break it. */
const ACCEPTED: Record<string, string> = {
  // A tab holds its cross, a chat row and a project header their actions, a model its star.
  'nested-interactive': '.tab, .chat-item, .project-header, .composer-model-row',
  // List boxes that hold more than options: the picker its tabs, search and effort card, the extras a dropdown.
  'aria-required-children': '#composer-model-menu, #composer-extras-panel > .menu',
  // Options of the extras that also are a toggle or open that dropdown.
  'aria-allowed-attr':
    '#composer-fast-mode-control, #composer-credits-fast-control, #composer-credit-priority-trigger',
  // The spoken name of these controls is a fuller one than their label.
  'label-content-name-mismatch': `#btn-add-image, #btn-rojo, #composer-credits-fast-control,
    .chat-item, .render-gallery :is([data-control="copy-ids"], [data-control="open-folder"])`,
};

/**
 * Waits for animations, except those that follow a scroll position or repeat for ever, which never end. The browser
 * doesn't always report the end of one whose element has changed meanwhile, so nobody waits for longer than any lasts.
 */
const ANIMATIONS_ENDED = `Promise.race([
  new Promise((resolve) => setTimeout(resolve, 10_000)),
  Promise.allSettled(document.getAnimations()
    .filter((a) => a.timeline === document.timeline && a.effect.getComputedTiming().endTime !== Infinity)
    .map((a) => a.finished)),
]).then(() => undefined)`;

interface Violation {
  id: string;
  nodes: { impact: string; element: Element; target: string[]; failureSummary: string }[];
}

declare const axe: { run(options: object): Promise<{ violations: Violation[] }> };

export async function waitUntilStill(page: Page): Promise<void> {
  await page.evaluate(ANIMATIONS_ENDED);
}

/** One line for each serious or critical finding. */
export async function findBarriers(page: Page): Promise<string[]> {
  if (await page.evaluate('typeof axe === "undefined"')) await page.evaluate(await readFile(AXE, 'utf8'));
  // A text that is still fading in has too little contrast.
  await waitUntilStill(page);
  return page.evaluate(async (accepted) => {
    const { violations } = await axe.run({
      resultTypes: ['violations'],
      elementRef: true,
      preload: false,
      // Pseudo-elements don't count: the fades at the edges of a list would keep half of all texts from being measured.
      checks: { 'color-contrast': { options: { ignorePseudo: true } } },
    });
    return violations.flatMap(({ id, nodes }) =>
      nodes
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .filter(({ element }) => !(accepted[id] && element.matches(accepted[id])))
        .map(({ target, failureSummary }) => `${id} at ${target}: ${failureSummary.replace(/\s+/g, ' ')}`),
    );
  }, ACCEPTED);
}
