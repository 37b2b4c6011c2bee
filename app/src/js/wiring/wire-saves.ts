import type { Hub } from '../core/hub.ts';

/** A reload, and a window that the system closes past the host, give the page no time to save. */
export function wireSaves(hub: Hub): void {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') hub.projectManager.syncManager.hurrySave();
  });
  // The last moment at which the host surely hears this document.
  window.addEventListener('beforeunload', () => hub.projectManager.syncManager.handOverUnsaved());
}
