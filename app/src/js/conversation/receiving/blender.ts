/** What the helper reports of its work in Blender. */
import { updateBlenderInstallToast } from '../../cards/blender/blender-install-toast.ts';
import { cutText } from '../../core/cut-text.ts';
import type { Hub } from '../../core/hub.ts';
import { readText, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';
import type { FrameContext } from './frame-context.ts';
import { parseContent } from './payload.ts';

const MAX_PROGRESS_TEXT_LENGTH = 100;

export function onBlenderPreview(hub: Hub, { targetChatId, msg }: FrameContext): void {
  if (targetChatId) hub.statusManager.attachBlenderPreview(targetChatId, msg);
}

/**
 * A report that names no chat isn't given to the only running one: it may be of an import whose own chat has stopped.
 */
export function onBlenderImportProgress(hub: Hub, { msg }: FrameContext): void {
  const chatId = readTrimmedText(msg.session_id);
  if (!chatId || !hub.store.isChatProcessing(chatId)) return;
  hub.statusManager.applyBlenderImportProgress(chatId, {
    phase: readText(msg.phase),
    done: toFiniteNumber(msg.done) ?? 0,
    total: toFiniteNumber(msg.total) ?? 0,
    objects: toFiniteNumber(msg.objects) ?? 0,
    text: cutText(readText(msg.text), MAX_PROGRESS_TEXT_LENGTH),
  });
}

export function onBlenderInstall(_hub: Hub, { msg }: FrameContext): void {
  updateBlenderInstallToast(parseContent(msg.content));
}
