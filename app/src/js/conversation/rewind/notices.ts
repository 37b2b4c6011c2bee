/** What the user is told about an edit. */
import type { Hub } from '../../core/hub.ts';
import type { Chat, EditBackup, UserItem } from '../../core/records.ts';

export function describeEdit(message: UserItem, backup: EditBackup | undefined): string {
  const cut = backup?.deletedTimeline.length ? 'Until you send, Cancel brings back what followed.' : '';
  const count = message.images?.length ?? 0;
  const images = count === 1 ? 'Its image is sent again.' : `Its ${count} images are sent again.`;
  // Also when the window closed in the middle of the revert, and no alert has told.
  const left = backup?.unrestoredScripts.length ?? 0;
  const scripts = `${left === 1 ? 'One script' : `${left} scripts`} may not have been reverted.`;
  return [left > 0 && scripts, cut, count > 0 && images].filter(Boolean).join(' ');
}

/** Whether an open edit is in the way of a turn. Only what the user writes may end one, and what is typed there with it. */
export function refuseWhileEditing(hub: Hub, chat: Chat): boolean {
  if (!hub.messageEditor.isEditing(chat)) return false;
  hub.modals.showAppAlertModal('Notice', 'Save or cancel the message that you are editing first.');
  return true;
}

export function reportNoRewind({ modals }: Hub, isCodex: boolean): void {
  if (isCodex) {
    modals.showAppAlertModal(
      'Unable To Rewind Codex Chat',
      'Quorvex could not rewind this Codex chat from this point.',
    );
  } else {
    modals.showAppAlertModal('Unable To Rewind Chat', 'Quorvex could not rewind this chat from this point.');
  }
}

export function reportUnsent({ modals }: Hub, reason: string): void {
  modals.showAppAlertModal('Message Not Sent', `${reason}\n\nYour edit is still open.`);
}

export function reportUnrestored(hub: Hub, scripts: readonly string[]): void {
  report(
    hub,
    'Some Changes Were Not Reverted',
    'could not be restored, and may still hold later changes',
    scripts,
  );
}

export function reportNotReapplied(hub: Hub, scripts: readonly string[]): void {
  report(
    hub,
    'Some Changes Were Not Brought Back',
    'could not be written again, and may still be reverted',
    scripts,
  );
}

function report(hub: Hub, title: string, problem: string, scripts: readonly string[]): void {
  if (scripts.length === 0) return;
  console.warn(`[REWIND] ${title}:`, scripts.join(', '));
  const subject = scripts.length === 1 ? 'This script' : 'These scripts';
  hub.modals.showAppAlertModal(title, `${subject} ${problem}:\n\n${scripts.join('\n')}`);
}
