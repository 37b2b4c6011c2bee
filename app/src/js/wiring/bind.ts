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
export function dialogClosers(app: Hub): Map<string, () => void> {
  const { projectManager } = app;
  return new Map([
    ['image-preview-modal', () => app.closeImagePreview()],
    ['astra-announcement-modal', () => app.closeAstraAnnouncement()],
    ['fable51-announcement-modal', () => app.closeFable51Announcement()],
    ['app-alert-modal', () => app.closeAppAlertModal()],
    ['chat-delete-confirm-modal', () => app.closeDeleteChatModal()],
    ['project-delete-confirm-modal', () => app.closeDeleteProjectModal()],
    ['new-project-modal', () => app.closeNewProjectModal()],
    ['folder-api-key-modal', () => app.closeFolderApiKeyModal()],
    ['folder-custom-prompt-modal', () => projectManager.closeCustomPromptModal()],
    ['configure-dir-modal', () => projectManager.closeConfigureDirModal()],
  ]);
}
