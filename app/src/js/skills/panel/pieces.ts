/** The small things that the rows and cards of the skills page are made of. */

import { type Child, el } from '../../ui/dom.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { formatBytes } from '../format/limits.ts';
import { referencesOf, type Skill, skillBytes } from '../format/skill-format.ts';
import { counted } from '../format/wording.ts';

export const TRUST_LINE =
  'Skills are instructions the AI follows. Only install skills from sources you trust.';

export type NoticeKind = 'ok' | 'warn' | 'error';

export interface Notice {
  kind: NoticeKind;
  text: string;
  details?: readonly string[];
}

export interface ButtonOptions {
  /** Its classes; a plain button unless given. */
  look?: string;
  /** Names it across drawings, so that it keeps the focus. */
  control?: string;
  /** Where several buttons of the page read the same. */
  name?: string;
  busy?: boolean;
}

export function button(
  label: string,
  act: (button: HTMLButtonElement) => unknown,
  { look = 'btn', control, name, busy = false }: ButtonOptions = {},
): HTMLButtonElement {
  return el(
    'button',
    {
      type: 'button',
      class: busy ? `${look} loading` : look,
      // Unlike a disabled one, a busy button keeps the focus.
      attrs: { 'aria-label': name, 'aria-disabled': busy || null },
      dataset: { control },
      on: { click: ({ currentTarget }) => busy || act(currentTarget) },
    },
    busy && el('span', { class: 'spin' }),
    label,
  );
}

export function badge(text: string, tone: 'ok' | 'neutral' | 'error' = 'neutral'): HTMLElement {
  return el('span', { class: `status-line skill-badge is-${tone}` }, text);
}

export function tile(name: IconName): HTMLElement {
  return el('span', { class: 'skill-tile' }, icon(name));
}

export function rowText(title: Child, ...lines: Child[]): HTMLElement {
  return el('div', { class: 'settings-row-text' }, el('span', { class: 'settings-row-title' }, title), lines);
}

export function rowLine(...content: Child[]): HTMLElement {
  return el('span', { class: 'settings-row-desc' }, content);
}

/** Cut at the row's end, and whole as its tooltip. */
export function descriptionLine(description: string, whenEmpty = ''): HTMLElement {
  return el(
    'span',
    { class: 'settings-row-desc skill-description', title: description },
    description || whenEmpty,
  );
}

export function controls(...content: Child[]): HTMLElement {
  return el('div', { class: 'skill-controls' }, content);
}

export function noticeBlock({ kind, text, details = [] }: Notice, ...actions: Child[]): HTMLElement {
  return el(
    'div',
    { class: `skill-notice is-${kind}`, attrs: { role: kind === 'error' ? 'alert' : 'status' } },
    el(
      'div',
      {},
      text,
      details.map((detail) => el('span', { class: 'skill-notice-detail' }, detail)),
    ),
    actions,
  );
}

export function noticeBlocks(kind: NoticeKind, texts: readonly string[]): HTMLElement[] {
  return texts.map((text) => noticeBlock({ kind, text }));
}

/** A row that holds a form. */
export function stackedCard(kind: string, title: string, line: string, ...content: Child[]): HTMLElement {
  return el(
    'div',
    { class: `settings-row stack skill-card ${kind}`, attrs: { role: 'group', 'aria-label': title } },
    rowText(title, rowLine(line)),
    content,
  );
}

/** "2.4 KB", "2 refs" */
export function sizeFacts(skill: Skill): string[] {
  const references = referencesOf(skill).length;
  return [formatBytes(skillBytes(skill)), ...(references > 0 ? [counted(references, 'ref', 'refs')] : [])];
}

/** Has to stand in the page. It is emptied after each choice, so that the same one can be made again. */
export function filePicker(
  kind: { accept?: string; multiple?: boolean; webkitdirectory?: boolean },
  take: (files: File[]) => unknown,
): HTMLInputElement {
  function change({ currentTarget: picker }: { currentTarget: HTMLInputElement }): void {
    const files = [...(picker.files ?? [])];
    picker.value = '';
    if (files.length > 0) take(files);
  }
  return el('input', { type: 'file', class: 'hidden', ...kind, on: { change } });
}
