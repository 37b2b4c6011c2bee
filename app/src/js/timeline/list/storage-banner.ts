/*
 * Shows the banner about failed local saves once two have failed in a row or more, and lets its
 * button start another try.
 */
import type { Hub } from '../../core/hub.ts';
import { findById } from '../../ui/dom.ts';

/** A single failed save is tried again before anyone hears of it. */
const FAILURES_BEFORE_BANNER = 2;

export function renderStorageSaveStatus(hub: Hub): void {
  const banner = findById('storage-save-status');
  const button = banner?.querySelector('button');
  if (!banner || !button) return;
  const { syncManager } = hub.projectManager;
  banner.classList.toggle('hidden', syncManager.localSaveFailureCount < FAILURES_BEFORE_BANNER);
  button.disabled = syncManager.saveToStorageInProgress;
  // Assigned rather than added as a listener, so rendering again replaces the handler and one
  // press starts one retry.
  button.onclick = () => {
    syncManager.retryLocalSave().catch((error: unknown) => {
      console.error('[STORAGE] Manual save retry failed:', error);
    });
  };
}
