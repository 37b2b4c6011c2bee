/** What the agent says: replies, the messages of its subagents and its reasoning. */
import type { Hub } from '../../core/hub.ts';
import { readRecord } from '../../core/outside-values.ts';
import { normalizeThinkingContent } from '../../timeline/reasoning/thinking-block.ts';
import { handleSpecialAssistantText, tagUsageReset } from '../errors/turn-errors.ts';
import { closeStatus } from '../turn-closing.ts';
import type { FrameContext, Recoveries } from './frame-context.ts';
import { parseContent, readReply } from './payload.ts';
import { hasResolvablePlaytestTarget, LOGGED_CHARACTERS, routeLatePlaytestResult } from './playtest.ts';

/**
 * A reply takes one of three ways: dropped as a repeat of the playtest result, consumed as special
 * text, or added to the chat. The status is closed after each of them, and only an empty reply
 * leaves it open.
 */
export function onAgentText(hub: Hub, ctx: FrameContext, recoveries: Recoveries): void {
  const text = tagUsageReset(hub, ctx, readReply(ctx.msg.content, 'text'));
  if (!text) return;
  if (isDuplicateOfLatestPlaytestResult(hub, ctx, text)) {
    console.log('[AGENT_TEXT] Suppressing duplicate playtest result:', text.slice(0, LOGGED_CHARACTERS));
  } else if (!handleSpecialAssistantText(hub, ctx, recoveries, text)) addReply(hub, ctx, text);
  closeStatus(hub, ctx.targetChatId);
}

export function onSubagentText(hub: Hub, ctx: FrameContext, recoveries: Recoveries): void {
  const text = tagUsageReset(hub, ctx, readReply(ctx.msg.content, 'text'));
  if (!text) return;
  // The routing both tests and stores, so this must come before the special texts. A result that
  // was taken returns without closing the status.
  if (routeLatePlaytestResult(hub, ctx, text)) {
    console.log('[SUBAGENT_TEXT] Routing to playtest panel:', text.slice(0, LOGGED_CHARACTERS));
    return;
  }
  if (!handleSpecialAssistantText(hub, ctx, recoveries, text)) addReply(hub, ctx, text);
  closeStatus(hub, ctx.targetChatId);
}

/** The helper's own words, for a turn whose agent said nothing. */
export function onEmit(hub: Hub, ctx: FrameContext, recoveries: Recoveries): void {
  // An object with neither field, such as {"step":2}, gives no reply text and is shown as its
  // JSON.
  const text =
    tagUsageReset(hub, ctx, readReply(ctx.msg.content, 'message', 'text')) ||
    describeContent(ctx.msg.content);
  if (!text) return;
  if (handleSpecialAssistantText(hub, ctx, recoveries, text)) {
    closeStatus(hub, ctx.targetChatId);
    return;
  }
  if (ctx.targetChatId) hub.finalizeCompactionInChat(ctx.targetChatId);
  const chat = ctx.getTargetChat();
  // The first check keeps the text out of a card from an earlier turn; the second call then stores
  // it as the result.
  if (hasResolvablePlaytestTarget(hub, ctx) && routeLatePlaytestResult(hub, ctx, text)) {
    console.log('[EMIT] Playtest active - routing to playtest panel');
  } else if (chat) {
    hub.addEmitMessageToChat({ message: text }, chat);
    hub.planModeManager.handleAssistantOutput(chat.id, text);
  }
  // Elsewhere the steps stay open until the turn ends.
  if (ctx.isOnTargetChat) closeStatus(hub, ctx.targetChatId);
}

export function onThinking(hub: Hub, ctx: FrameContext): void {
  const chat = ctx.getTargetChat();
  // Reasoning may be JSON text or an object, so it is decoded before it is normalized. Without a
  // chat or a usable update nothing is drawn.
  const update = chat && normalizeThinkingContent(parseContent(ctx.msg.content));
  if (update) hub.messageRenderer.upsertThinkingInChat(chat.id, update);
}

/** An object without any field that we know is shown as it is rather than lost. */
function describeContent(content: unknown): string {
  // Contents that are no object yield an empty string here, because readReply has already tried
  // them as plain text.
  const value = readRecord(content);
  return value === null ? '' : JSON.stringify(value);
}

/**
 * Compares trimmed text, so "Done" with a trailing line break still matches a stored "Done". Blank
 * text never counts as a repeat.
 */
function isDuplicateOfLatestPlaytestResult(hub: Hub, ctx: FrameContext, text: string): boolean {
  return (
    text.trim() !== '' &&
    hasResolvablePlaytestTarget(hub, ctx) &&
    hub.playtestPanel.getLatestResultMessage(ctx.targetChatId) === text.trim()
  );
}

function addReply(hub: Hub, ctx: FrameContext, text: string): void {
  // Compaction is finalized before the reply is added, and even when the chat itself can't be
  // found.
  if (ctx.targetChatId) hub.finalizeCompactionInChat(ctx.targetChatId);
  const chat = ctx.getTargetChat();
  if (!chat) return;
  hub.addAgentTextMessage(text, chat);
  hub.planModeManager.handleAssistantOutput(chat.id, text);
}
