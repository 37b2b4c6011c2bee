/** The card of a playtest: a track from script to script, and the results below it. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { PlaytestItem, PlaytestScreenshot, PlaytestScript } from '../../core/records.ts';
import { enhanceMessageLinks } from '../../timeline/list/links.ts';
import { drawMessage } from '../../timeline/message-formatter.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { highlightLua } from '../../ui/lua-highlighter.ts';
import { isKeptOpen, keepOpenState } from '../../ui/open-state.ts';
import { createThumbnail, ownClick } from '../../ui/thumbnails.ts';
import {
  contextOf,
  describeStatus,
  type RunningCard,
  resultMessagesOf,
  screenshotsOf,
  scriptsOf,
} from './playtest-item.ts';

/** Colouring more would hold the page. */
const MAX_HIGHLIGHTED_LENGTH = 50_000;

/**
 * Keyed by what contextOf returns. That same key also serves as the class name of a script's badge
 * and node.
 */
const CONTEXTS = {
  server: { label: 'Server', icon: 'server' },
  client: { label: 'Client', icon: 'monitor' },
} as const;

/**
 * Builds the frame with empty places, then fills them with the two functions that later updates
 * can use too. showState must come before showAdditions, because it writes the waiting text that
 * showAdditions removes once there are scripts.
 */
export function createPlaytestCard(hub: Hub, item: PlaytestItem, running: RunningCard | null): HTMLElement {
  const card = el(
    'div',
    { id: item.id, class: 'message assistant card playtest-panel', dataset: { timelineItemId: item.id } },
    el(
      'header',
      { class: 'card-head', on: { click: () => toggleCard(card, item) } },
      el('span', { class: 'badge playtest-badge' }, icon('play', { solid: true }), 'Playtest'),
      el('span', { class: 'playtest-status-text' }),
      el(
        'div',
        { class: 'card-tools' },
        el(
          'button',
          { class: 'icon-btn playtest-toggle', type: 'button' },
          icon('chevron-down', { class: 'chev' }),
        ),
      ),
    ),
    el(
      'div',
      { class: 'playtest-body' },
      el('div', { class: 'playtest-waiting' }),
      el('div', { class: 'playtest-scripts' }),
      el('div', { class: 'playtest-result' }),
    ),
  );
  // The item's own collapsed flag is only the fallback passed along: unless it is exactly true,
  // the card defaults to open.
  setCollapsed(card, !isKeptOpen(item.id, item.collapsed !== true));
  showState(card, item, running);
  showAdditions(hub, card, item);
  return card;
}

function toggleCard(card: HTMLElement, { id }: PlaytestItem): void {
  // Names the state after the click: a card that is collapsed now will be open. The stored value
  // and the class both follow from it.
  const isOpen = card.classList.contains('collapsed');
  setCollapsed(card, !isOpen);
  keepOpenState(id, isOpen);
}

/**
 * The class and the two ARIA attributes are set together, so what is announced can't drift from
 * what is shown. It stores nothing; only toggleCard records the user's wish.
 */
export function setCollapsed(card: HTMLElement, isCollapsed: boolean): void {
  card.classList.toggle('collapsed', isCollapsed);
  const toggle = card.querySelector('.playtest-toggle');
  toggle?.setAttribute('aria-expanded', String(!isCollapsed));
  toggle?.setAttribute('aria-label', `${isCollapsed ? 'Expand' : 'Collapse'} playtest`);
}

export function setStatusLine(card: HTMLElement, text: string): void {
  card.querySelector('.playtest-status-text')?.replaceChildren(text);
}

/**
 * A null running card means that the playtest is over. It may be called repeatedly: the spinner is
 * added only when absent, so there is never a second one.
 */
export function showState(card: HTMLElement, item: PlaytestItem, running: RunningCard | null): void {
  const isRunning = running !== null;
  card.classList.toggle('stopped', !isRunning);
  const spinner = card.querySelector('.card-head > .spin');
  if (!isRunning) spinner?.remove();
  else if (!spinner) card.querySelector('.playtest-badge')?.after(el('span', { class: 'spin' }));
  setStatusLine(card, describeStatus(item, running));
  // Once scripts have arrived this element is gone and the query finds nothing, so the text is
  // then skipped.
  card
    .querySelector('.playtest-waiting')
    ?.replaceChildren(isRunning ? 'Waiting for scripts...' : 'No scripts ran.');
}

/** An item only grows, so what is drawn stays: open code, loaded pictures and the focus with it. */
export function showAdditions(hub: Hub, card: HTMLElement, item: PlaytestItem): void {
  const scripts = scriptsOf(item);
  if (scripts.length > 0) card.querySelector('.playtest-waiting')?.remove();
  // The entries must be appended before the strips are queried below, so that a new script gets
  // its screenshots in the same call.
  appendMissing(card.querySelector('.playtest-scripts'), scripts, (script) =>
    createScriptEntry(script, item),
  );
  // Strips and scripts are matched by position. This holds because each entry has exactly one
  // strip and entries are appended in the order of the list.
  card.querySelectorAll('.playtest-shots').forEach((strip, index) => {
    const script = scripts[index];
    if (script) appendMissing(strip, screenshotsOf(script), (screenshot) => createTile(hub, screenshot));
  });
  appendMissing(card.querySelector('.playtest-result'), resultMessagesOf(item), (message) =>
    createResult(hub, message),
  );
}

function appendMissing<Entry>(parent: Element | null, entries: Entry[], draw: (entry: Entry) => Node): void {
  // The number of children tells how many entries are already drawn: with 2 drawn and 5 in the
  // list, the last 3 are added. So draw must give one element per entry, nothing else may be put
  // into the parent, and the list may only grow at its end. With no parent, draw isn't called.
  for (const entry of entries.slice(parent?.childElementCount)) parent?.append(draw(entry));
}

function createScriptEntry(script: PlaytestScript, item: PlaytestItem): HTMLElement {
  const context = contextOf(script);
  const { label, icon: iconName } = CONTEXTS[context];
  // The item's id is part of the key, so scripts with the same id in two playtests keep separate
  // open states.
  const key = `${item.id} ${readText(script.id)}`;
  const block = el('pre', {
    class: 'playtest-code',
    tabIndex: 0,
    attrs: { 'aria-label': `${label} script` },
  });

  // Fills the code block the first time it opens and leaves it in place when closed, so opening it
  // again doesn't colour the code a second time.
  function showOpen(head: Element | null, isOpen: boolean): void {
    // Few scripts are ever opened.
    if (isOpen && !block.hasChildNodes()) block.append(colourCode(readText(script.code)));
    entry.classList.toggle('expanded', isOpen);
    head?.setAttribute('aria-expanded', String(isOpen));
  }

  // Handles the user's click and records the choice. Restoring a kept state goes straight to
  // showOpen, which records nothing.
  function toggle(head: HTMLElement): void {
    const isOpen = !entry.classList.contains('expanded');
    showOpen(head, isOpen);
    keepOpenState(key, isOpen);
  }

  const entry = el(
    'section',
    { class: 'playtest-script', dataset: { scriptId: readText(script.id) } },
    el(
      'button',
      {
        class: 'playtest-script-head',
        type: 'button',
        attrs: { 'aria-expanded': false },
        on: ownClick(toggle),
      },
      el('span', { class: `playtest-node ${context}` }, icon(iconName)),
      el('span', { class: `badge ${context}` }, label),
      'Script',
      icon('chevron-right', { class: 'chev' }),
    ),
    block,
    el('div', { class: 'playtest-shots' }),
  );
  // Has to wait until the entry exists, since showOpen sets a class on it. The first child is the
  // head button, which carries aria-expanded.
  if (isKeptOpen(key)) showOpen(entry.firstElementChild, true);
  return entry;
}

function colourCode(code: string): Node | string {
  // Code of exactly 50,000 characters is still coloured. Longer code is returned as a string,
  // which append inserts as plain text and not as markup.
  return code.length > MAX_HIGHLIGHTED_LENGTH ? code : fromMarkup(highlightLua(code));
}

function createTile(hub: Hub, { path, filename }: PlaytestScreenshot): HTMLElement {
  // Resolved once, so the thumbnail and the preview that it opens use the same source.
  const source = hub.normalizeLocalPreviewSrc(path);
  return el(
    'button',
    {
      class: 'playtest-shot',
      type: 'button',
      title: filename,
      attrs: { 'aria-label': `Open ${filename}` },
      on: ownClick(() => hub.openImagePreview(source, filename)),
    },
    el('span', { class: 'playtest-shot-name' }, filename),
    el('span', { class: 'thumb' }, createThumbnail(source, filename)),
  );
}

/**
 * The wrapper makes each message a single element, which appendMissing needs for its count. Links
 * are treated after the message is drawn, as they don't exist in the wrapper before.
 */
function createResult(hub: Hub, message: string): HTMLElement {
  const result = el('div', { class: 'playtest-result-entry md' }, drawMessage(message));
  enhanceMessageLinks(hub, result);
  return result;
}
