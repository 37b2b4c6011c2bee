import type { Hub } from '../core/hub.ts';
import { findById } from '../ui/dom.ts';

type ClickHandlers = Readonly<Record<string, (event: MouseEvent) => unknown>>;

/** Binds controls by their ids. A screen that the page doesn't have is passed over. */
export function onClicks(handlers: ClickHandlers): void {
  for (const [id, handler] of Object.entries(handlers)) findById(id)?.addEventListener('click', handler);
}

export function isOpen(modalId: string): boolean {
  return findById(modalId)?.classList.contains('hidden') === false;
}

/** How each dialog closes that Escape closes too, the topmost first. */
export function dialogClosers(hub: Hub): Map<string, () => void> {
  const { projectManager } = hub;
  return new Map([
    ['image-preview-modal', () => hub.closeImagePreview()],
    ['astra-announcement-modal', () => hub.closeAstraAnnouncement()],
    ['fable51-announcement-modal', () => hub.closeFable51Announcement()],
    ['app-alert-modal', () => hub.closeAppAlertModal()],
    ['chat-delete-confirm-modal', () => hub.closeDeleteChatModal()],
    ['project-delete-confirm-modal', () => hub.closeDeleteProjectModal()],
    ['new-project-modal', () => hub.closeNewProjectModal()],
    ['folder-api-key-modal', () => hub.closeFolderApiKeyModal()],
    ['folder-custom-prompt-modal', () => projectManager.closeCustomPromptModal()],
    ['configure-dir-modal', () => projectManager.closeConfigureDirModal()],
  ]);
}
