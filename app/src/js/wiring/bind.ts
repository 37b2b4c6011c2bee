import { ELEMENT_IDS, type ElementId } from '../core/element-ids.ts';
import type { Hub } from '../core/hub.ts';
import { findById } from '../ui/dom.ts';

type ClickHandler = (event: MouseEvent) => unknown;

/** Binds controls by their ids. */
export function onClicks(handlers: Readonly<Partial<Record<ElementId, ClickHandler>>>): void {
  for (const id of ELEMENT_IDS) {
    const handler = handlers[id];
    if (handler) findById(id)?.addEventListener('click', handler);
  }
}

/** How each dialog closes that Escape closes too, by its id. The others close by their buttons alone. */
export function dialogClosers(hub: Hub): ReadonlyMap<string, () => void> {
  const { projectManager } = hub;
  return new Map<ElementId, () => void>([
    ['image-preview-modal', () => hub.closeImagePreview()],
    ['astra-announcement-modal', () => hub.closeAstraAnnouncement()],
    ['fable51-announcement-modal', () => hub.closeFable51Announcement()],
    ['app-alert-modal', () => hub.closeAppAlertModal()],
    ['edit-confirm-modal', () => hub.closeEditConfirmModal()],
    ['chat-delete-confirm-modal', () => hub.closeDeleteChatModal()],
    ['project-delete-confirm-modal', () => hub.closeDeleteProjectModal()],
    ['new-project-modal', () => hub.closeNewProjectModal()],
    ['folder-api-key-modal', () => hub.closeFolderApiKeyModal()],
    ['folder-custom-prompt-modal', () => projectManager.closeCustomPromptModal()],
    ['configure-dir-modal', () => projectManager.closeConfigureDirModal()],
  ]);
}
