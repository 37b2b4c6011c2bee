/** The text of an activity row, laid out by what it names. */

import { cutText } from '../../core/cut-text.ts';
import type { Chat } from '../../core/records.ts';
import { getScriptIcon, inferScriptTypeFromPath } from '../../core/script-kinds.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { prefersReducedMotion } from '../../ui/reduced-motion.ts';
import { runningLabel } from '../../ui/running-label.ts';
import {
  collapseMultilineDetail,
  findNamedScripts,
  parseSearchInScriptDetail,
  type SearchInScript,
} from './wording.ts';

/** An interrupted animation must not leave the outgoing text behind. */
const FLIP_CLEANUP_MS = 300;

type ChatScripts = Pick<Chat, 'scriptTypes'> | null;

/** A row is one line. Nobody sees more of it, and to lay out a megabyte takes seconds. */
const MAX_SHOWN_LENGTH = 1000;

export const firstOfLine = (text: string): string => cutText(text, MAX_SHOWN_LENGTH);

const prefix = (label: string) => el('span', { class: 'status-prefix' }, runningLabel(firstOfLine(label)));
const plain = (text: string) => el('span', { class: 'status-plain' }, firstOfLine(text));
const code = (text: string) => el('code', {}, firstOfLine(text));

function scriptIcon(path: string, chat: ChatScripts): DocumentFragment {
  const types = chat?.scriptTypes;
  const known = types && Object.hasOwn(types, path) ? types[path] : undefined;
  return fromMarkup(getScriptIcon(known || inferScriptTypeFromPath(path)));
}

/** Searched `query` in [icon] game.Path */
function renderSearchInScriptStatus(
  label: string,
  { query, path }: SearchInScript,
  chat: ChatScripts,
): (Node | string)[] {
  return [prefix(label), ' ', code(query), ' ', plain('in'), ' ', scriptIcon(path, chat), ' ', plain(path)];
}

/** Read L10-40 [icon] game.Path • [icon] game.Other */
function renderScriptPathStatus(
  label: string,
  paths: readonly string[],
  chat: ChatScripts,
): (Node | string)[] {
  const scripts = paths.flatMap((path, index) => [
    ...(index > 0 ? [' ', plain('•')] : []),
    ' ',
    scriptIcon(path, chat),
    ' ',
    plain(path),
  ]);
  return [prefix(label), ...scripts];
}

/** The dots behind a bare label count up while the row is live. */
export function bareLabelNodes(label: string): Node[] {
  const element = prefix(label);
  element.append(el('span', { class: 'status-ellipsis' }));
  return [element];
}

/** Lays out a label with scripts behind it; false when its detail names none. */
export function renderScriptsStatus(
  text: HTMLElement,
  label: string,
  detail: string,
  chat: ChatScripts,
): boolean {
  const search = parseSearchInScriptDetail(detail);
  const scripts = search ? null : findNamedScripts(label, detail);
  if (search) text.replaceChildren(...renderSearchInScriptStatus(label, search, chat));
  else if (scripts) text.replaceChildren(...renderScriptPathStatus(label, scripts, chat));
  return search !== null || scripts !== null;
}

export function updateStatusText(text: HTMLElement, label: string, detail: string, chat: ChatScripts): void {
  const row = text.closest<HTMLElement>('.message-status');
  if (row) row.dataset.detail = detail;
  const line = collapseMultilineDetail(detail);
  if (!line) text.replaceChildren(...bareLabelNodes(label));
  else if (renderScriptsStatus(text, label, line, chat)) return;
  else if (label.includes('Searching')) text.replaceChildren(prefix(label), ' ', code(line));
  else updateStatusWithFlip(text, label, line);
}

/** The new detail rolls in from above while the old one rolls out. */
export function updateStatusWithFlip(text: HTMLElement, label: string, detail: string): void {
  const shown = firstOfLine(detail);
  const incoming = el('span', { class: 'status-detail flip-in' }, runningLabel(shown));
  const wrapper = text.querySelector('.status-detail-wrapper');
  if (!wrapper) {
    const around = el('span', { class: 'status-detail-wrapper' }, incoming);
    text.replaceChildren(...(label ? [prefix(label), ' '] : []), around);
    return;
  }
  const outgoing = wrapper.querySelector('.status-detail:not(.flip-out)');
  if (outgoing?.textContent.trim() === shown.trim()) return;
  if (outgoing && prefersReducedMotion()) {
    outgoing.remove();
    incoming.classList.remove('flip-in');
  } else if (outgoing) {
    outgoing.classList.replace('flip-in', 'flip-out');
    outgoing.classList.add('flip-out');
    const remove = () => outgoing.remove();
    outgoing.addEventListener('animationend', remove, { once: true });
    setTimeout(remove, FLIP_CLEANUP_MS);
  }
  wrapper.append(incoming);
}
