/** The helper installs Blender when a request first needs it. One notice follows all steps, whichever chat is open. */
import { isRecord } from '../../core/outside-values.ts';
import { el, setText } from '../../ui/dom.ts';
import { hideNoticeToast, showNoticeToast } from '../../ui/notice-toast.ts';
import { describeInstall, type InstallView } from './install-view.ts';

const READY_HIDE_MS = 4000;

const LOOKS = {
  determinate: { toast: 'live', bar: 'progress' },
  indeterminate: { toast: 'live', bar: 'progress is-indeterminate' },
  done: { toast: 'done', bar: 'progress done' },
  error: { toast: 'error', bar: 'progress error' },
} as const satisfies Record<InstallView['mode'], { toast: string; bar: string }>;

interface InstallToast {
  element: HTMLElement;
  percent: HTMLElement;
  bar: HTMLElement;
  fill: HTMLElement;
}

/** Never looked up by its class, which the notices about a restart have too. */
let shown: InstallToast | null = null;
let hideTimer: ReturnType<typeof setTimeout> | undefined;
/** The user wants to hear no more of it, but for how it ends. */
let dismissed = false;

export function updateBlenderInstallToast(progress: unknown): void {
  if (!isRecord(progress)) return;
  const view = describeInstall(progress);
  if (dismissed && view.mode !== 'done' && view.mode !== 'error') return;
  dismissed = false;
  if (!shown?.element.isConnected) shown = createToast();
  showView(shown, view);
  clearTimeout(hideTimer);
  if (view.mode === 'done') hideTimer = setTimeout(hide, READY_HIDE_MS);
}

/** The helper may have ended in the middle of the installation. If it goes on, its next report brings the notice back. */
export function forgetBlenderInstall(): void {
  if (shown?.element.classList.contains('live')) hide();
}

function hide(): void {
  clearTimeout(hideTimer);
  if (shown) hideNoticeToast(shown.element);
  shown = null;
}

function createToast(): InstallToast {
  const element = showNoticeToast({
    icon: 'box',
    title: '',
    detail: '',
    class: 'blender-install-toast',
    onDismiss() {
      dismissed = true;
      hide();
    },
  });
  const percent = el('span', { class: 'toast-percent', attrs: { 'aria-live': 'off' } });
  const fill = el('i');
  const bar = el('div', {}, fill);
  element.querySelector('.toast-title')?.after(percent);
  element.append(bar);
  return { element, percent, bar, fill };
}

function showView({ element, percent, bar, fill }: InstallToast, view: InstallView): void {
  const look = LOOKS[view.mode];
  const share = view.percent === undefined ? '' : `${view.percent}%`;
  element.dataset.mode = view.mode;
  element.classList.remove('notice', 'live', 'done', 'error');
  element.classList.add(look.toast);
  setText(element.querySelector('.toast-title'), view.title);
  setText(element.querySelector('.toast-detail'), view.detail);
  setText(percent, share);
  bar.className = look.bar;
  fill.style.width = share;
}
