/**
 * Consecutive rows of one kind, searching or Blender work, share a box that folds. Only the drawing groups them: the
 * timeline keeps its flat rows.
 */

import { el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { pinToEnd } from '../../ui/pin-to-end.ts';
import { runningLabel } from '../../ui/running-label.ts';
import { setGroupStepCount } from './step-count.ts';
import { matchSearchLabel, type StepGroupKind, stepIconOf } from './step-kinds.ts';

/** Steps that land together appear one after another. */
const REVEAL_SPACING_MS = 140;
/** From the start of a reveal until the row has its full height. */
const REVEAL_SETTLE_MS = 360;

const TITLES: Readonly<Record<StepGroupKind, string>> = { search: 'Search', blender: 'Blender' };

/** Puts a row at the end of a container, into one box with the rows of its kind that it follows. */
export function placeStatusElement(
  container: HTMLElement,
  row: HTMLElement,
  kind: StepGroupKind | null,
): void {
  if (!kind) {
    container.append(row);
    return;
  }
  row.dataset.stepGroup = kind;
  if (kind === 'search') row.dataset.searchStep = '1';
  const last = container.lastElementChild;
  if (last instanceof HTMLElement && readKind(last) === kind) {
    appendStepToGroup(ensureGroup(last, kind), row);
  } else {
    refineSearchStepText(row);
    container.append(row);
  }
}

/** The kind of a box or of a row that stands alone. */
function readKind({ dataset }: HTMLElement): StepGroupKind | null {
  const kind = dataset.groupKind ?? dataset.stepGroup;
  return kind === 'search' || kind === 'blender' ? kind : null;
}

/** The box itself, or a new one around a row that stands alone. */
function ensureGroup(element: HTMLElement, kind: StepGroupKind): HTMLElement {
  if (element.dataset.groupKind) return element;
  const group = createGroupElement(kind);
  element.replaceWith(group);
  appendStepToGroup(group, element);
  return group;
}

/** Gives two neighbours one box when both hold steps of one kind. */
export function joinSteps(above: Element | null | undefined, below: Element | null | undefined): void {
  if (!(above instanceof HTMLElement && below instanceof HTMLElement)) return;
  const kind = readKind(above);
  if (!kind || kind !== readKind(below)) return;
  const earlier = ensureGroup(above, kind);
  const group = ensureGroup(below, kind);
  const body = group.querySelector('.search-group-body');
  body?.prepend(...(earlier.querySelector('.search-group-body')?.children ?? []));
  earlier.remove();
  const count = group.querySelector('.search-group-count');
  if (body && count instanceof HTMLElement) setGroupStepCount(count, body.childElementCount, false);
}

function createGroupElement(kind: StepGroupKind): HTMLElement {
  return el(
    'div',
    {
      class: `message assistant message-search-group message-${kind}-group`,
      dataset: { groupKind: kind },
    },
    el(
      'div',
      { class: 'search-group-box' },
      el(
        'button',
        { class: 'search-group-header', type: 'button', attrs: { 'aria-expanded': true } },
        icon(kind, { class: 'search-group-icon' }),
        el('span', { class: 'search-group-title' }, runningLabel(TITLES[kind])),
        el('span', { class: 'search-group-count' }),
        icon('chevron-right', { class: 'search-group-chevron' }),
      ),
      el(
        'div',
        { class: 'search-group-drawer' },
        el('div', { class: 'search-group-clip' }, el('div', { class: 'search-group-body' })),
      ),
    ),
  );
}

function appendStepToGroup(group: HTMLElement, row: HTMLElement): void {
  const body = group.querySelector('.search-group-body');
  if (!body) return;
  const isLive = row.classList.contains('status-active');
  ensureStepIcon(row);
  refineSearchStepText(row);
  // History has its full height at once: the chat scrolls to its end right after.
  if (isLive) revealLater(group, row, body);
  body.append(row);
  const count = group.querySelector('.search-group-count');
  if (count instanceof HTMLElement) setGroupStepCount(count, body.childElementCount, isLive);
  pinToEnd(body);
}

function revealLater(group: HTMLElement, row: HTMLElement, body: Element): void {
  const now = performance.now();
  const revealAt = Math.max(now, Number(group.dataset.lastRevealAt ?? -Infinity) + REVEAL_SPACING_MS);
  const delay = Math.max(0, Math.round(revealAt - now));
  group.dataset.lastRevealAt = String(revealAt);
  row.classList.add('search-step-animate');
  row.style.animationDelay = `${delay}ms`;
  setTimeout(() => pinToEnd(body), delay + REVEAL_SETTLE_MS);
}

/** Takes the spinner's place once the row is over. */
function ensureStepIcon(row: HTMLElement): void {
  const content = row.querySelector('.status-content');
  if (!content || content.querySelector('.search-step-icon')) return;
  const label = row.dataset.label ?? row.querySelector('.status-text')?.textContent ?? '';
  const kind = row.dataset.stepGroup === 'blender' ? 'blender' : 'search';
  content.prepend(icon(stepIconOf(kind, label), { class: 'search-step-icon' }));
}

/** Sets the target of a finished search apart from its verb. */
export function refineSearchStepText(row: HTMLElement): void {
  if (row.dataset.searchStep !== '1' || !row.classList.contains('status-done')) return;
  const text = row.querySelector('.status-text');
  if (!text || text.querySelector('code, img, .search-step-target')) return;
  const words = text.textContent.trim();
  const verb = matchSearchLabel(words);
  if (!verb || words.length <= verb.length) return;
  text.replaceChildren(
    el('span', { class: 'search-step-verb' }, verb),
    ' ',
    el('span', { class: 'search-step-target' }, words.slice(verb.length).trim()),
  );
}

function toggle(event: Event): void {
  if (!(event.target instanceof Element)) return;
  const header = event.target.closest('.search-group-header');
  const isCollapsed = header?.closest('.message-search-group')?.classList.toggle('collapsed');
  if (isCollapsed !== undefined) header?.setAttribute('aria-expanded', String(!isCollapsed));
}

let installed = false;

/** One listener for every box, whenever it is drawn. */
export function installSearchGroupToggle(): void {
  if (installed) return;
  installed = true;
  document.addEventListener('click', toggle);
}
