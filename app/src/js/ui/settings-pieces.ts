/** The small things that the drawn rows of the settings are made of. */

import { type Child, el } from './dom.ts';
import { type IconName, icon } from './icons.ts';
import { speak } from './speak.ts';

export type NoticeKind = 'ok' | 'warn' | 'error';

export interface Notice {
  kind: NoticeKind;
  text: string;
  details?: readonly string[];
}

export interface ButtonOptions {
  /** The button's classes; it is a plain one unless given. */
  look?: string;
  /** Names the button across drawings, so that it keeps the focus. */
  control?: string;
  /** The spoken name, where several buttons of the page read the same. */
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

/** The editor holds something that only its own button saves. */
export function markEdited(editor: HTMLElement): void {
  editor.classList.add('is-edited');
}

export function markWhenEdited(editor: HTMLElement): void {
  editor.addEventListener('input', () => markEdited(editor));
}

export const isEdited = (editor: HTMLElement | undefined): boolean =>
  editor?.classList.contains('is-edited') ?? false;

export function badge(text: string, tone: 'ok' | 'neutral' | 'error' = 'neutral'): HTMLElement {
  return el('span', { class: `status-line settings-badge is-${tone}` }, text);
}

export function tile(name: IconName): HTMLElement {
  return el('span', { class: 'settings-tile', dataset: { drawing: name } }, icon(name));
}

export function rowText(title: Child, ...lines: Child[]): HTMLElement {
  return el('div', { class: 'settings-row-text' }, el('span', { class: 'settings-row-title' }, title), lines);
}

export function rowLine(...content: Child[]): HTMLElement {
  return el('span', { class: 'settings-row-desc' }, content);
}

export function controls(...content: Child[]): HTMLElement {
  return el('div', { class: 'settings-controls' }, content);
}

export function noticeBlock({ kind, text, details = [] }: Notice, ...actions: Child[]): HTMLElement {
  return el(
    'div',
    { class: `settings-notice is-${kind}`, attrs: { role: kind === 'error' ? 'alert' : null } },
    el(
      'div',
      {},
      text,
      details.map((detail) => el('span', { class: 'settings-notice-detail' }, detail)),
    ),
    actions,
  );
}

/** Of a notice that has just come up. An error is an alert, which is read by itself. */
export function speakNotice({ kind, text, details = [] }: Notice): void {
  if (kind !== 'error') speak([text, ...details].join('\n'));
}

/** Of a row that a search leaves standing: an open form, or a notice of what the user has just tried. */
export const IN_HAND = 'is-in-hand';

export function noticeRow(block: HTMLElement, standing = ''): HTMLElement {
  return el('div', { class: `settings-row settings-notice-row ${standing}` }, block);
}

/** Shows a change only by being drawn anew, so one that could not be saved never looks made. */
export function rowSwitch(
  name: string,
  control: string,
  checked: boolean,
  set: (wanted: boolean) => void,
): HTMLElement {
  const box = el('input', { type: 'checkbox', checked, attrs: { 'aria-label': name }, dataset: { control } });
  box.addEventListener('change', () => {
    box.checked = checked;
    set(!checked);
  });
  return el('span', { class: 'switch' }, box, el('i'));
}
