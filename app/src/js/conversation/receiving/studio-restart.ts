/*
 * Shows the restart toast with the frame's content as a record, or null when it holds no object.
 */
import type { Hub } from '../../core/hub.ts';
import { readRecord } from '../../core/outside-values.ts';
import { showStudioRestartToast } from '../../setup/studio/studio-restart-toast.ts';
import type { FrameContext } from './frame-context.ts';

export function onStudioRestartNeeded(_hub: Hub, { msg }: FrameContext): void {
  showStudioRestartToast(readRecord(msg.content));
}
