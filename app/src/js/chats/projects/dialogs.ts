import type { Hub } from '../../core/hub.ts';
import { byId } from '../../ui/dom.ts';

export type ProjectDialog =
  'new-project-modal' | 'configure-dir-modal' | 'folder-api-key-modal' | 'folder-custom-prompt-modal';

export function openDialog(hub: Hub, id: ProjectDialog, focused: HTMLElement): void {
  hub.captureModalFocus(id);
  byId(id).classList.remove('hidden');
  focused.focus();
}

export function closeDialog(hub: Hub, id: ProjectDialog): void {
  const dialog = byId(id);
  if (dialog.classList.contains('hidden')) return;
  dialog.classList.add('hidden');
  hub.restoreFocusAfterModal(id);
}

/** The key in a field, or null when its check has refused it: the user is led back to it. */
export function readKeyField(field: HTMLInputElement): string | null {
  if (!field.classList.contains('input-invalid')) return field.value.trim();
  field.focus();
  return null;
}
