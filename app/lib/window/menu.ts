/**
 * The keys that the framework's own menu brings, which a window without a frame has too. Its Ctrl+W and Ctrl+R would
 * end or reload the page in the middle of a turn.
 */
import type { HostMenuItem, HostPlatform } from '../../platform/host-platform.ts';
import type { Launch } from '../config.ts';

export function composeMenu(platform: string, { allowsDevTools }: Pick<Launch, 'allowsDevTools'>) {
  const view: HostMenuItem = {
    label: 'View',
    submenu: [
      ...(allowsDevTools ? [{ role: 'toggleDevTools' } as const] : []),
      { role: 'resetZoom' },
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      { role: 'togglefullscreen' },
    ],
  };
  const edit: HostMenuItem = { role: 'editMenu' };
  if (platform !== 'darwin') return [edit, view];
  // There the application has a visible menu, and outlives its window.
  return [
    { role: 'appMenu' },
    { role: 'fileMenu' },
    edit,
    view,
    { role: 'windowMenu' },
  ] satisfies HostMenuItem[];
}

export function installMenu({ Menu }: HostPlatform, launch: Launch): void {
  Menu.setApplicationMenu(Menu.buildFromTemplate(composeMenu(process.platform, launch)));
}
