/** First-run screens, the Rojo button, and what the whole document listens to. */
import type { Hub } from '../core/hub.ts';
import { findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { dialogClosers, isOpen, onClicks } from './bind.ts';

export function wireMisc(app: Hub): void {
  wireSetupScreens(app);
  wireRojo(app);
  document.addEventListener('click', (event) => closeMenus(app, event));
  document.addEventListener('keydown', (event) => onShortcut(app, event));
  app.dragDrop.setup();
}

function wireSetupScreens({ setupFlow }: Hub): void {
  onClicks({
    'btn-install-plugin-setup': () => setupFlow.installPlugin(),
    'btn-plugin-already-installed': () => setupFlow.confirmPluginAlreadyInstalled(),
    'btn-save-setup-api-key': () => setupFlow.saveSetupApiKey(),
    'btn-complete-advanced-input-setup': () => setupFlow.completeAdvancedInputSetup(),
    'btn-skip-advanced-input-setup': () => setupFlow.skipAdvancedInputSetup(),
    'btn-install-claude': () => setupFlow.installProviderCli(),
    'btn-recheck-auth': () => setupFlow.handleAuthAction(),
    'btn-back-to-install-from-auth': () => setupFlow.showInstallScreen(),
    'btn-reinstall-claude': () => setupFlow.reinstallClaudeCliFromAuthScreen(),
  });
}

function wireRojo({ rojoManager }: Hub): void {
  onClicks({
    'btn-rojo': () => rojoManager.toggle(),
    'rojo-menu-logs': () => {
      rojoManager.hideContextMenu();
      rojoManager.showLogsModal();
    },
  });
  findById('btn-rojo')?.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    rojoManager.showContextMenu(event.clientX, event.clientY);
  });
}

function closeMenus(app: Hub, { target }: MouseEvent): void {
  app.rojoManager.hideContextMenu();
  const isForSlashMenu = target instanceof Element && target.closest('#slash-command-menu, #input-message');
  if (!isForSlashMenu) app.slashCommandManager.hide();
}

function onShortcut(app: Hub, event: KeyboardEvent): void {
  if (isComposing(event)) return;
  if (event.key === 'Escape') {
    const [, close] = [...dialogClosers(app)].find(([modalId]) => isOpen(modalId)) ?? [];
    close?.();
  }
  if (event.altKey && (event.key === 'ArrowUp' || event.key === 'ArrowDown')) {
    event.preventDefault();
    app.closeSettings();
    app.navigateChat(event.key === 'ArrowUp' ? -1 : 1);
  }
  if ((event.ctrlKey || event.metaKey) && (event.key === 't' || event.key === 'n')) {
    event.preventDefault();
    app.closeSettings();
    createChatBesideActive(app);
  }
}

function createChatBesideActive(app: Hub): void {
  const chatId = app.activeChat?.id;
  const project = app.projects.find(({ chats }) => chats?.some(({ id }) => id === chatId));
  if (project) app.chatManager.createInProject(project.id);
  else app.createNewChat();
}
