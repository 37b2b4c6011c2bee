/** The small things that the rows and cards of the skills page are made of. */

import { counted } from '../../core/text.ts';
import { type Child, el } from '../../ui/dom.ts';
import { IN_HAND, type NoticeKind, noticeBlock, rowLine, rowText } from '../../ui/settings-pieces.ts';
import { formatBytes } from '../format/limits.ts';
import { referencesOf, type Skill, skillBytes } from '../format/skill-format.ts';

export const TRUST_LINE =
  'Skills are instructions the AI follows. Only install skills from sources you trust.';

/** Answers every button that would carry over to this account what belongs to another one. */
export const OTHER_ACCOUNT =
  'Nothing was changed: you began this under another account. Go back to that account to finish it.';

export function descriptionLine(description: string, whenEmpty = '', state: Child = null): HTMLElement {
  return el(
    'span',
    { class: 'settings-row-desc skill-description', title: description },
    state,
    description || whenEmpty,
  );
}

export function noticeBlocks(kind: NoticeKind, texts: readonly string[]): HTMLElement[] {
  return texts.map((text) => noticeBlock({ kind, text }));
}

/** A row that holds a form. */
export function stackedCard(kind: string, title: string, line: string, ...content: Child[]): HTMLElement {
  return el(
    'div',
    {
      class: `settings-row stack skill-card ${IN_HAND} ${kind}`,
      attrs: { role: 'group', 'aria-label': title },
    },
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
