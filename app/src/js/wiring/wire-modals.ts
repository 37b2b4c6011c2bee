/** The buttons of every dialog and of the settings page. */
import { openDiscordInvite, openExternalUrl } from '../core/community-links.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import { siteUrlFromConfig } from '../core/urls.ts';
import { findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { holdFocusInDialogs } from '../ui/modals.ts';
import { dialogClosers, onClicks } from './bind.ts';
import { wireCliUpdates } from './cli-updates.ts';

export function wireModals(app: Hub): void {
  wireSettings(app);
  wireCliUpdates(app);
  wireConnectionError(app);
  wireDeletions(app);
  wireNotices(app);
  wireProjects(app);
  wireRojo(app);
  wireRewind(app);
  wireBackdrops(app);
  holdFocusInDialogs();
}

function wireSettings(app: Hub): void {
  onClicks({
    'btn-settings': () => app.openSettings(),
    'btn-close-settings': () => app.closeSettings(),
    'btn-cancel-settings': () => app.closeSettings(),
    'btn-save-settings': () => app.saveSettings(),
    'btn-discord': openDiscordInvite,
    'btn-open-advanced-input-setup': () => app.settings.openAdvancedInputSetup(),
    'btn-install-plugin': () => app.installPlugin(),
    'btn-return-login-screen': () => app.returnToLoginScreen(),
    // A tab stands for its chat, also from here.
    'titlebar-tab-strip': ({ target }) => {
      if (target instanceof Element && target.closest('.tab') && !target.closest('.tab-close')) {
        app.closeSettings();
      }
    },
  });
}

// ---- the helper can't be reached

/** A folder's address, with what would end or change its path written out. */
export function folderUrl(path: string): string {
  const segments = path.replaceAll('\\', '/').split('/');
  // A drive letter keeps its colon.
  const escaped = segments.map((segment, index) =>
    index === 0 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment),
  );
  return `file:///${escaped.join('/').replace(/^\/+/, '')}`;
}

async function openHelperFolder(): Promise<void> {
  const userData = await shellBridge()?.getUserDataPath?.();
  if (userData) await shellBridge()?.openExternal?.(folderUrl(`${userData}/bin`));
}

function wireConnectionError(app: Hub): void {
  onClicks({
    'btn-connection-retry': () => {
      const button = findById('btn-connection-retry');
      button?.querySelector('.retry-text')?.classList.add('hidden');
      button?.querySelector('.retry-spinner')?.classList.add('visible');
      app.wsManager.forceReconnect();
    },
    'btn-connection-open-folder': openHelperFolder,
    'btn-connection-support': () => openExternalUrl(`${siteUrlFromConfig(app.config)}/support`),
    'btn-connection-close-app': () => shellBridge()?.close?.(),
  });
}

// ---- confirmations and notices

function wireDeletions(app: Hub): void {
  const confirmProject = findById('btn-confirm-delete-project', HTMLButtonElement);
  const folderName = findById('input-delete-project-confirmation', HTMLInputElement);
  onClicks({
    'btn-close-delete-chat': () => app.closeDeleteChatModal(),
    'btn-cancel-delete-chat': () => app.closeDeleteChatModal(),
    'btn-confirm-delete-chat': () => app.confirmDeleteChat(),
    'btn-close-delete-project': () => app.closeDeleteProjectModal(),
    'btn-cancel-delete-project': () => app.closeDeleteProjectModal(),
    'btn-confirm-delete-project': () => app.confirmDeleteProject(),
  });
  folderName?.addEventListener('input', () => app.updateDeleteProjectConfirmState());
  onEnter(folderName, () => {
    if (confirmProject?.disabled === false) app.confirmDeleteProject();
  });
}

function onEnter(field: HTMLInputElement | null, act: () => void): void {
  field?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    act();
  });
}

function wireNotices(app: Hub): void {
  onClicks({
    'btn-close-app-alert': () => app.closeAppAlertModal(),
    'btn-ok-app-alert': () => app.closeAppAlertModal(),
    'btn-close-image-preview': () => app.closeImagePreview(),
    'btn-astra-try': () => app.selectAstraAndCloseAnnouncement(),
    'btn-astra-close': () => app.closeAstraAnnouncement(),
    'btn-fable51-try': () => app.selectFable51AndCloseAnnouncement(),
    'btn-fable51-close': () => app.closeFable51Announcement(),
  });
}

// ---- projects, Rojo, rewinding

function wireProjects(app: Hub): void {
  const { projectManager } = app;
  /** The folder dialog knows whose folder it shows. */
  const withShownProject = (act: (projectId: string) => unknown) => () => {
    const projectId = projectManager._configureDirProjectId;
    if (projectId) act(projectId);
  };
  onClicks({
    'btn-close-new-project': () => app.closeNewProjectModal(),
    'btn-project-no-dir': () => app.createProjectWithoutDirectory(),
    'btn-project-with-dir': () => app.createProjectWithDirectory(),
    'btn-close-configure-dir': () => projectManager.closeConfigureDirModal(),
    'btn-change-dir': withShownProject((projectId) => projectManager.changeDirectory(projectId)),
    'btn-remove-dir': withShownProject((projectId) => projectManager.removeDirectory(projectId)),
    'btn-close-folder-api-key': () => app.closeFolderApiKeyModal(),
    'btn-cancel-folder-api-key': () => app.closeFolderApiKeyModal(),
    'btn-save-folder-api-key': () => app.saveFolderApiKey(),
    'btn-close-folder-custom-prompt': () => projectManager.closeCustomPromptModal(),
    'btn-cancel-folder-custom-prompt': () => projectManager.closeCustomPromptModal(),
    'btn-save-folder-custom-prompt': () => projectManager.saveCustomPrompt(),
  });
  onEnter(findById('input-folder-api-key', HTMLInputElement), () => app.saveFolderApiKey());
}

function wireRojo(app: Hub): void {
  const { rojoManager } = app;
  onClicks({
    'btn-close-rojo-setup': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-later': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-create': () => {
      rojoManager.closeSetupModal();
      app.showNewProjectModal();
    },
    'btn-close-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-ok-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-close-rojo-logs': () => rojoManager.closeLogsModal(),
    'btn-clear-rojo-logs': () => rojoManager.clearLogs(),
  });
}

function wireRewind(app: Hub): void {
  onClicks({
    'btn-close-edit-modal': () => app.closeEditConfirmModal(),
    'btn-cancel-edit': () => app.closeEditConfirmModal(),
    'btn-rewind-only': () => app.confirmRewind(false),
    'btn-rewind-and-revert': () => app.confirmRewind(true),
  });
}

/** A click beside a dialog closes it, unless the dialog needs an answer. */
function wireBackdrops(app: Hub): void {
  const closers = dialogClosers(app).set('edit-confirm-modal', () => app.closeEditConfirmModal());
  for (const backdrop of document.querySelectorAll('.modal-backdrop:not(.no-close)')) {
    const close = closers.get(backdrop.closest('.modal')?.id ?? '');
    if (close) backdrop.addEventListener('click', close);
  }
}
