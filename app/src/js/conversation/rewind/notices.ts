/** What the user is told about an edit. */
import type { Hub } from '../../core/hub.ts';
import type { Chat, EditBackup, UserItem } from '../../core/records.ts';
import { scriptKey } from '../../models/diff-storage.ts';

export function describeEdit(message: UserItem, backup: EditBackup | undefined): string {
  const isReverted = Object.keys(backup?.reverts ?? {}).length > 0;
  const cut = backup?.deletedTimeline.length ? 'Until you send, Cancel brings back what followed.' : '';
  const all = 'Cancel puts back their changes and what followed.';
  const count = message.images?.length ?? 0;
  const images = count === 1 ? 'Its image is sent again.' : `Its ${count} images are sent again.`;
  // Also when the window closed in the middle of the revert, and no alert has told.
  const left = backup?.unrestoredScripts.length ?? 0;
  const scripts = `${left === 1 ? 'One script' : `${left} scripts`} may not have been reverted.`;
  const before = isReverted && 'Your scripts are as they were before this message.';
  const others = backup ? findOthersWork(backup) : [];
  const taken = `Newer work from elsewhere was taken back too: ${others.join(', ')}.`;
  return [
    left > 0 ? scripts : before,
    others.length > 0 && taken,
    isReverted ? all : cut,
    count > 0 && images,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Scripts in which the revert has replaced what this chat's edits had not made. */
function findOthersWork({ reverts = {}, deletedDiffs, unrestoredScripts }: EditBackup): string[] {
  const paths = Object.entries(reverts).flatMap(([key, { found, foundLater = found }]) => {
    const own = deletedDiffs.filter((entry) => scriptKey(entry) === key);
    const isOwn =
      own.some(({ originalContent, editedContent }) =>
        [originalContent, editedContent].includes(foundLater ?? ''),
      ) &&
      // Each edit has begun from what the one before had made.
      own.every(
        ({ originalContent }, index) => index === 0 || originalContent === own[index - 1]?.editedContent,
      );
    return isOwn || unrestoredScripts.includes(key)
      ? []
      : own.slice(0, 1).map(({ scriptPath }) => scriptPath);
  });
  return [...new Set(paths)];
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
    'could not be written again, and may hold newer changes or still be reverted',
    scripts,
  );
}

function report(hub: Hub, title: string, problem: string, scripts: readonly string[]): void {
  if (scripts.length === 0) return;
  console.warn(`[REWIND] ${title}:`, scripts.join(', '));
  const subject = scripts.length === 1 ? 'This script' : 'These scripts';
  hub.modals.showAppAlertModal(title, `${subject} ${problem}:\n\n${scripts.join('\n')}`);
}
