import { el, findById } from './dom.ts';
import { type IconName, icon } from './icons.ts';

/** The transition that hides a toast takes this long. */
const HIDE_MS = 250;

export interface NoticeToast {
  icon: IconName;
  title: string;
  detail: string;
  /** Further classes, by which other code knows this notice. */
  class?: string;
  onDismiss?: () => void;
}

/**
 * Toasts stand below the title bar, the newest last. A screen reader reads out what comes into a region that it knows, so
 * the page has the empty stack from the start.
 */
export function toastStack(): HTMLElement {
  const present = findById('toasts');
  if (present) return present;
  const stack = el('div', { id: 'toasts', class: 'toasts', attrs: { role: 'log' } });
  document.body.append(stack);
  return stack;
}

export function hideNoticeToast(toast: HTMLElement): void {
  toast.classList.remove('visible');
  setTimeout(() => toast.remove(), HIDE_MS);
}

/** A notice that stays until the user dismisses it. */
export function showNoticeToast(notice: NoticeToast): HTMLElement {
  function dismiss(): void {
    notice.onDismiss?.();
    hideNoticeToast(toast);
  }

  const toast = el(
    'div',
    { class: ['toast notice', notice.class ?? ''].join(' ').trim() },
    el('span', { class: 'toast-icon' }, icon(notice.icon, { size: 18 })),
    el('span', { class: 'toast-title' }, notice.title),
    el('span', { class: 'toast-detail' }, notice.detail),
    el(
      'button',
      { class: 'toast-close', type: 'button', attrs: { 'aria-label': 'Dismiss' }, on: { click: dismiss } },
      icon('x', { size: 12 }),
    ),
  );
  toastStack().append(toast);
  requestAnimationFrame(() => toast.classList.add('visible'));
  return toast;
}
