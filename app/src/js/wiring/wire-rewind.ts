import type { Hub } from '../core/hub.ts';
import { findById } from '../ui/dom.ts';
import { isTextField } from '../ui/keys.ts';
import { findTopModal } from '../ui/modals.ts';
import { onClicks } from './bind.ts';

export function wireRewind(hub: Hub): void {
  const dialog = findById('edit-confirm-modal');
  onClicks({
    'btn-close-edit-modal': () => hub.closeEditConfirmModal(),
    'btn-cancel-edit': () => hub.closeEditConfirmModal(),
    'btn-rewind-only': () => hub.confirmRewind(false),
    'btn-rewind-and-revert': () => hub.confirmRewind(true),
  });
  document.addEventListener('keydown', (event) => {
    // One that has just closed an alert over the question has done its work.
    if (event.key !== 'Enter' || event.defaultPrevented || findTopModal() !== dialog) return;
    // The key that opened the dialog may still be down.
    if (event.repeat) event.preventDefault();
    // A button that has the keyboard speaks for itself: Enter on "Cancel" must not revert. In a text it ends the prompt.
    else if (!(event.target instanceof HTMLButtonElement || isTextField(event.target)))
      void hub.confirmRewind(true);
  });
}
