/*
 * Draws a thought as a block with a header button and a body that folds. Creation builds an empty
 * frame and leaves the filling to the same sync that later updates use, so both give the same
 * result. The body gets its parts only while the block is open, which is why a click that opens it
 * has to sync again. Clicks reach the item through the hub kept at installation, and the item, not
 * the element, holds the lasting fold state.
 */
import type { Hub } from '../../core/hub.ts';
import type { ThinkingItem } from '../../core/records.ts';
import { el, setText } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { pinToEnd } from '../../ui/pin-to-end.ts';
import { setRunningLabel } from '../../ui/running-label.ts';
import { drawMessage, formatReasoning } from '../message-formatter.ts';
import { getThinkingPreviewText, getThinkingTitle, isThinkingItemCollapsed } from './thinking-items.ts';

/** Scrolled this near to its end, a growing thought keeps showing its newest words. */
const NEAR_END_PX = 40;

export interface ThinkingElementOptions {
  /**
   * Comes from the caller, because an item with an open part may belong to a turn that no longer
   * runs.
   */
  streaming?: boolean;
}

export function createThinkingElement(item: ThinkingItem, options: ThinkingElementOptions = {}): HTMLElement {
  const root = el(
    'div',
    {
      class: 'message assistant message-thinking',
      dataset: { thinkingId: item.id, timelineItemId: item.id },
    },
    el(
      'button',
      { class: 'thinking-header', type: 'button' },
      icon('brain', { class: 'thinking-glyph' }),
      el('span', { class: 'thinking-title' }),
      el('span', { class: 'thinking-preview' }),
      icon('chevron-right', { class: 'thinking-chevron' }),
    ),
    el('div', { class: 'thinking-body' }),
  );
  syncThinkingElement(root, item, options);
  return root;
}

/** Changes the element in place, so that a growing thought keeps its nodes and the reader's position. */
export function syncThinkingElement(
  root: HTMLElement,
  item: ThinkingItem,
  { streaming = false }: ThinkingElementOptions = {},
): void {
  const body = root.querySelector('.thinking-body');
  if (!(body instanceof HTMLElement)) return;
  const isCollapsed = isThinkingItemCollapsed(item);
  root.classList.toggle('thinking-streaming', streaming);
  showCollapsed(root, isCollapsed);
  const preview = streaming ? getThinkingPreviewText(item) : '';
  root.classList.toggle('thinking-has-preview', preview !== '');
  setRunningLabel(root.querySelector('.thinking-title'), getThinkingTitle(item, streaming));
  setText(root.querySelector('.thinking-preview'), preview);

  // Few thoughts are ever opened, and while one streams, its text comes anew with each few words.
  if (isCollapsed) return;
  // Measured before the parts change, since new text raises `scrollHeight`. With heights of 500
  // and 200, a `scrollTop` of 270 leaves 30 px and follows the end; 250 leaves 50 and stays put.
  const followsEnd = streaming && body.scrollHeight - body.scrollTop - body.clientHeight < NEAR_END_PX;
  const changed = syncParts(body, item);
  if (changed && followsEnd) pinToEnd(body);
}

function showCollapsed(root: HTMLElement, isCollapsed: boolean): void {
  root.classList.toggle('collapsed', isCollapsed);
  root.querySelector('.thinking-header')?.setAttribute('aria-expanded', String(!isCollapsed));
}

function syncParts(body: HTMLElement, item: ThinkingItem): boolean {
  const parts = (item.parts ?? []).filter(({ text }) => typeof text === 'string');
  const nodes = new Map(
    [...body.children]
      .filter((node) => node instanceof HTMLElement)
      .map((node) => [node.dataset.summaryIndex, node]),
  );
  let changed = false;
  for (const [position, part] of parts.entries()) {
    const index = String(part.index);
    const node =
      nodes.get(index) ?? el('div', { class: 'thinking-part md', dataset: { summaryIndex: index } });
    // With parts 0 and 2 drawn, a new part 1 goes in before 2, which then already stands at its
    // own position and isn't moved.
    if (body.children[position] !== node) {
      body.insertBefore(node, body.children[position] ?? null);
      changed = true;
    }
    // The source text is kept on the node, so only parts whose text differs are formatted again.
    if (node.dataset.rawText !== part.text) {
      node.dataset.rawText = part.text;
      node.replaceChildren(drawMessage(part.text, formatReasoning));
      changed = true;
    }
  }
  // The wanted nodes now stand first in order, so whatever is left at the end belongs to no part.
  while (body.children.length > parts.length) {
    body.lastElementChild?.remove();
    changed = true;
  }
  return changed;
}

let hubOfToggle: Hub | null = null;

function toggle(event: Event): void {
  if (!(event.target instanceof Element)) return;
  // Going through the header first keeps clicks in the body from folding the block.
  const block = event.target.closest('.thinking-header')?.closest<HTMLElement>('.message-thinking');
  if (!block) return;
  // The class still shows the state before the click, so its opposite is the new one.
  const isCollapsed = !block.classList.contains('collapsed');
  showCollapsed(block, isCollapsed);
  const item = hubOfToggle?.store
    .getActiveChat()
    ?.timeline?.find(({ id }) => id === block.dataset.thinkingId);
  if (item?.type !== 'thinking') return;
  // The choice is saved with the chat's next write.
  item.collapsed = isCollapsed;
  // Keeps `finishThought` from folding the block when the turn ends.
  item.userToggled = true;
  syncThinkingElement(block, item, { streaming: block.classList.contains('thinking-streaming') });
}

/** One listener for every block, whenever it is drawn. */
export function installThinkingToggle(hub: Hub): void {
  if (!hubOfToggle) document.addEventListener('click', toggle);
  hubOfToggle = hub;
}
