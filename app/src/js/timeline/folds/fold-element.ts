import { afterPaint } from '../../ui/after-paint.ts';
import { el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { isKeptOpen, keepOpenState } from '../../ui/open-state.ts';
import { type TurnFold, turnWorkLabel } from './fold-plan.ts';
import { joinSteps } from './search-group.ts';

/** More than this is gone in a blink: laying it all out once more would only hold up the answer. */
const MOST_ITEMS_SEEN_FOLDING = 60;
/** More than a view holds. */
const PIECES_IN_SLICE = 60;

/** Adds a part of the folded work to the fold's body. */
export type DrawWork = (body: HTMLElement) => void;

/** What each fold doesn't show yet, in order: a long chat has thousands of steps, and few are looked at. */
const undrawn = new WeakMap<HTMLElement, readonly DrawWork[]>();

export function createTurnWorkElement(turn: TurnFold, work: readonly DrawWork[]): HTMLElement {
  const isOpen = isKeptOpen(turn.key);
  const body = el('div', { class: 'turn-work-body' });
  const block = el(
    'div',
    {
      class: `message assistant turn-work${isOpen ? ' expanded' : ''}`,
      dataset: { turnKey: turn.key, timelineItemId: turn.items[0]?.id },
    },
    el(
      'button',
      { class: 'turn-work-header', type: 'button', attrs: { 'aria-expanded': isOpen } },
      el('span', { class: 'turn-work-label' }, turnWorkLabel(turn)),
      icon('chevron-right', { class: 'turn-work-chevron' }),
    ),
    el('div', { class: 'turn-work-drawer' }, el('div', { class: 'turn-work-clip' }, body)),
  );
  undrawn.set(block, work);
  if (isOpen) ensureWorkIsDrawn(block);
  return block;
}

/** Folds elements that are on the page already. Pictures that stood between them stay outside. */
export function moveIntoFold(body: HTMLElement, elements: readonly HTMLElement[]): void {
  for (const element of elements) {
    const above = body.lastElementChild;
    body.append(element);
    joinSteps(above, element);
  }
}

/** Puts the work of `earlier`, which lies further up in the same turn, into the fold of what follows it. */
export function putWorkAbove(fold: HTMLElement, earlier: HTMLElement): void {
  const { timelineItemId } = earlier.dataset;
  if (timelineItemId) fold.dataset.timelineItemId = timelineItemId;
  const label = earlier.querySelector('.turn-work-label')?.textContent ?? '';
  fold.querySelector('.turn-work-label')?.replaceChildren(label);
  const body = fold.querySelector('.turn-work-body');
  if (!body?.hasChildNodes()) {
    undrawn.set(fold, [...(undrawn.get(earlier) ?? []), ...(undrawn.get(fold) ?? [])]);
    return;
  }
  ensureWorkIsDrawn(earlier);
  const work = earlier.querySelector('.turn-work-body');
  joinSteps(work?.lastElementChild, body.firstElementChild);
  body.prepend(...(work?.children ?? []));
}

/** Keeps a fold open for a reader who is in the middle of the work when its turn ends. */
export function keepFoldOpen({ key }: TurnFold): void {
  keepOpenState(key, true);
}

export function ensureWorkIsDrawn(block: HTMLElement): void {
  drawWork(block, Number.POSITIVE_INFINITY);
}

function drawWork(block: HTMLElement, count: number): void {
  const body = block.querySelector<HTMLElement>('.turn-work-body');
  const work = undrawn.get(block);
  if (!body || !work) return;
  undrawn.set(block, work.slice(count));
  for (const draw of work.slice(0, count)) draw(body);
}

/** For a fold that opens below the reader's eyes, where the rest can follow unseen. */
function drawWorkInSlices(block: HTMLElement): void {
  drawWork(block, PIECES_IN_SLICE);
  if (undrawn.get(block)?.length) afterPaint(() => drawWorkInSlices(block));
}

const isOpenedByUser = (block: HTMLElement) => isKeptOpen(block.dataset.turnKey ?? '');

/** Shows the work that was on screen folding away. */
export function animateTurnWorkClosing(block: HTMLElement): void {
  if (isOpenedByUser(block)) return;
  ensureWorkIsDrawn(block);
  const itemCount = block.querySelector('.turn-work-body')?.childElementCount ?? 0;
  if (itemCount > MOST_ITEMS_SEEN_FOLDING) return;
  block.classList.add('expanded');
  // Two frames: the open state must have been styled once.
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      if (!isOpenedByUser(block)) block.classList.remove('expanded');
    }),
  );
}

function toggle(event: Event): void {
  if (!(event.target instanceof Element)) return;
  const header = event.target.closest('.turn-work-header');
  const block = header?.closest<HTMLElement>('.turn-work');
  if (!header || !block) return;
  drawWorkInSlices(block);
  const isOpen = block.classList.toggle('expanded');
  header.setAttribute('aria-expanded', String(isOpen));
  keepOpenState(block.dataset.turnKey ?? '', isOpen);
}

let installed = false;

/** One listener for every fold, whenever it is drawn. */
export function installTurnWorkToggle(): void {
  if (installed) return;
  installed = true;
  document.addEventListener('click', toggle);
}
