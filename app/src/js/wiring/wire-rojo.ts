import type { Hub } from '../core/hub.ts';
import { findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { onClicks } from './bind.ts';

export function wireRojo(hub: Hub): void {
  const { rojoManager } = hub;
  onClicks({
    'btn-rojo': () => rojoManager.toggle(),
    'rojo-menu-logs': () => {
      rojoManager.hideContextMenu();
      rojoManager.showLogsModal();
    },
    'btn-close-rojo-setup': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-later': () => rojoManager.closeSetupModal(),
    'btn-rojo-setup-create': () => {
      rojoManager.closeSetupModal();
      hub.showNewProjectModal();
    },
    'btn-close-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-ok-rojo-error': () => rojoManager.closeErrorModal(),
    'btn-close-rojo-logs': () => rojoManager.closeLogsModal(),
    'btn-clear-rojo-logs': () => rojoManager.clearLogs(),
  });
  findById('btn-rojo')?.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    rojoManager.showContextMenu(event.clientX, event.clientY);
  });
  findById('rojo-context-menu')?.addEventListener('keydown', (event) => {
    if (isComposing(event) || (event.key !== 'Escape' && event.key !== 'Tab')) return;
    event.preventDefault();
    rojoManager.hideContextMenu();
  });
}
