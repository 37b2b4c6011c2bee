/** Without a word, stored chats that can't be read would look like a first run. */
import { findById } from '../../ui/dom.ts';
import { showNoticeToast } from '../../ui/notice-toast.ts';

const TEXTS = {
  unreadable: 'Your chats couldn’t be read yet. Quorvex keeps trying and leaves them as they are.',
  damaged:
    'Your chats couldn’t be read: their list is damaged and has no backup. Their files are still in Quorvex’s data, under “projects”.',
} as const;

export type LoadProblem = keyof typeof TEXTS;

export function showLoadNotice(problem: LoadProblem | null): void {
  const notice = findById('storage-load-status');
  const button = notice?.querySelector('button');
  if (!notice || !button) return;
  notice.querySelector('span')?.replaceChildren(problem ? TEXTS[problem] : '');
  notice.classList.toggle('hidden', !problem);
  button.onclick = () => notice.classList.add('hidden');
}

/** The last messages may be missing, and nothing else would say why. */
export function showRestoredChat(title: string): void {
  showNoticeToast({
    icon: 'triangle-alert',
    class: 'restored-chat',
    title: `“${title}” comes from its last backup`,
    detail:
      'Its file was damaged, so what came last may be missing. The damaged file is still in Quorvex’s data.',
  });
}
