/** What the agent is doing: the steps of a turn and the output of its commands. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import { displayWorkingHint } from '../../timeline/activity/working-hint-display.ts';
import { isCompactionWorkingHint } from '../errors/detection-text.ts';
import { closeStatus } from '../turn-closing.ts';
import type { FrameContext } from './frame-context.ts';
import { readFields } from './payload.ts';

/**
 * Shows a compaction hint as a compaction and saves other hints as steps of the turn. A hint
 * without a label counts as `Working`.
 */
export function onWorkingHint(hub: Hub, ctx: FrameContext): void {
  const chatId = ctx.targetChatId;
  if (!chatId) return;
  const fields = readFields(ctx.msg.content);
  const command = readText(fields.command);
  const { label, detail } = displayWorkingHint(readText(fields.label) || 'Working', readText(fields.detail));
  if (isCompactionWorkingHint(label, detail)) {
    // The open status is closed before the compaction begins, and the early return keeps the hint
    // from being saved as a step as well.
    closeStatus(hub, ctx.targetChatId);
    hub.beginCompactionInChat(chatId);
    return;
  }
  // A hint of any other kind means that the compaction is over.
  hub.finalizeCompactionInChat(chatId);
  hub.planModeManager.handleWorkingHint(chatId, label, detail);
  // The reasoning that streams into the chat says it better.
  const isBareThinking = label === 'Thinking' && !detail && !command;
  // Plan mode has been told by now, so only the saved step is left out. `Thinking` with a detail
  // or a command is still saved.
  if (isBareThinking && hub.messageRenderer.hasStreamingThinking(chatId)) return;
  hub.saveStatusToChat(chatId, label, detail, command);
}

export function onCommandOutput(hub: Hub, ctx: FrameContext): void {
  const { command, output } = ctx.msg;
  if (ctx.targetChatId) {
    hub.statusManager.attachCommandOutput(ctx.targetChatId, readText(command), readText(output));
  }
}
