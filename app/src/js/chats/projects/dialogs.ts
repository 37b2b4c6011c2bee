/*
 * Hides one of the project dialogs if it is on show, and otherwise leaves the window as it is.
 */
import type { Hub } from '../../core/hub.ts';
import { hideDialog } from '../../ui/modals.ts';
import { isShown } from '../../ui/screens.ts';

export type ProjectDialog =
  'new-project-modal' | 'configure-dir-modal' | 'folder-api-key-modal' | 'folder-custom-prompt-modal';

export function closeDialog(hub: Hub, id: ProjectDialog): void {
  if (isShown(id)) hideDialog(hub, id);
}
