import { showNoticeToast } from '../ui/notice-toast.ts';

/** The dialog that saved the key has closed by then. One notice stands for all writes that fail together. */
export function showSecretNotStoredToast(): void {
  if (document.querySelector('.secret-not-stored')) return;
  showNoticeToast({
    icon: 'key-round',
    class: 'secret-not-stored',
    title: 'A key could not be stored',
    detail: 'Your change holds only until Quorvex closes. Save it again to retry.',
  });
}
