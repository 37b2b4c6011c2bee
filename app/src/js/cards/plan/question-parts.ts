/** What the wizard and the read-only questions have in common. */
import type { PlanQuestion, PlanQuestionOption } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';

/**
 * The wizard recognises this option by identity, not by its label. An agent's own option called
 * "Other..." is therefore an ordinary row without a text field.
 */
export const OTHER_OPTION: PlanQuestionOption = { label: 'Other...', description: '' };

export function getOptionIndicatorSymbol(multiSelect: boolean, chosen: boolean): string {
  if (multiSelect) return chosen ? '[✓]' : '[ ]';
  return chosen ? '(●)' : '(○)';
}

export function createQuestionHeading({ header, question }: PlanQuestion): HTMLElement {
  return el(
    'p',
    { class: 'qw-question' },
    el('span', { class: 'badge brass' }, header),
    el('span', { class: 'qw-question-text' }, question),
  );
}

/**
 * Hidden from screen readers because the symbol only repeats a state. The wizard tells them that
 * state through aria-pressed on the button.
 */
export function createIndicator(multiSelect: boolean, chosen = false): HTMLElement {
  return el(
    'span',
    { class: `qw-indicator ${multiSelect ? 'is-box' : 'is-radio'}`, attrs: { 'aria-hidden': true } },
    getOptionIndicatorSymbol(multiSelect, chosen),
  );
}

/**
 * An empty description is passed on as it is, so no hint element is made for it.
 */
export function createOptionText({ label, description }: PlanQuestionOption): HTMLElement {
  return el(
    'span',
    { class: 'qw-option-text' },
    el('span', { class: 'label' }, label),
    description && el('span', { class: 'hint' }, description),
  );
}
