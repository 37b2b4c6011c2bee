/** Binds the page's fixed controls to the hub, once per page load. Handlers read the hub when their event comes. */
import type { Hub } from '../core/hub.ts';
import { wireComposer } from './wire-composer.ts';
import { wireIpc } from './wire-ipc.ts';
import { wireMisc } from './wire-misc.ts';
import { wireModals } from './wire-modals.ts';
import { wireSidebar } from './wire-sidebar.ts';
import { wireTitlebar } from './wire-titlebar.ts';
import { wireWindow } from './wire-window.ts';

export function bindAllEvents(app: Hub): void {
  for (const wire of [wireTitlebar, wireWindow, wireSidebar, wireMisc, wireModals, wireComposer, wireIpc]) {
    wire(app);
  }
}
