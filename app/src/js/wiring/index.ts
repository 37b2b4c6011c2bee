/**
 * Binds the page's fixed controls to the hub, once per page load. Handlers read the hub when their event comes. The
 * window's own buttons need no hub and work from the first moment.
 */
import type { Hub } from '../core/hub.ts';
import { wireComposer } from './wire-composer.ts';
import { wireIpc } from './wire-ipc.ts';
import { wireMisc } from './wire-misc.ts';
import { wireModals } from './wire-modals.ts';
import { wireRewind } from './wire-rewind.ts';
import { wireRojo } from './wire-rojo.ts';
import { wireSaves } from './wire-saves.ts';
import { wireSetup } from './wire-setup.ts';
import { wireSidebar } from './wire-sidebar.ts';
import { wireWindow } from './wire-window.ts';

const WIRES = [
  wireWindow,
  wireSidebar,
  wireMisc,
  wireModals,
  wireComposer,
  wireIpc,
  wireSaves,
  wireSetup,
  wireRojo,
  wireRewind,
];

export function bindAllEvents(hub: Hub): void {
  for (const wire of WIRES) wire(hub);
}
