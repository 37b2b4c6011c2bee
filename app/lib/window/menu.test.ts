/*
 * Composes the menu for three platforms and checks it as a flat list of roles. The platform is
 * passed as an argument, so the result does not depend on the machine that runs the tests.
 */
import { expect, test } from 'vitest';
import type { HostMenuItem } from '../../platform/host-platform.ts';
import { composeMenu } from './menu.ts';

/**
 * An item with a submenu yields only the roles inside it; a role of its own would be dropped.
 */
const rolesOf = (items: readonly HostMenuItem[]): (string | undefined)[] =>
  items.flatMap(({ role, submenu }) => (submenu ? rolesOf(submenu) : [role]));

test.each(['win32', 'linux', 'darwin'])(
  'on %s a writing person keeps all keys but those of a browser',
  (platform) => {
    const roles = rolesOf(composeMenu(platform, { allowsDevTools: false }));
    expect(roles).toEqual(
      expect.arrayContaining(['editMenu', 'resetZoom', 'zoomIn', 'zoomOut', 'togglefullscreen']),
    );
    for (const role of ['reload', 'forceReload', 'viewMenu', 'toggleDevTools'])
      expect(roles).not.toContain(role);
    // The roles of these menus close the window, with which the application ends outside macOS.
    for (const role of ['fileMenu', 'windowMenu']) expect(roles.includes(role)).toBe(platform === 'darwin');
    expect(rolesOf(composeMenu(platform, { allowsDevTools: true }))).toContain('toggleDevTools');
  },
);
