/** What a playtest reports while it runs, and where its results go. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import { tagUsageReset } from '../errors/turn-errors.ts';
import type { FrameContext } from './frame-context.ts';
import { readReply } from './payload.ts';

/** Enough of a long result to know it by. */
export const LOGGED_CHARACTERS = 100;

/**
 * A reply goes into the playtest's card only when the card belongs to the running turn: in the folded card of an
 * earlier one it would leave this turn without an answer.
 */
export function hasResolvablePlaytestTarget(hub: Hub, ctx: FrameContext): boolean {
  return hub.playtestPanel.resolvePlaytestTarget(ctx.targetChatId).panelId !== null;
}

/** During a playtest, and after it, the words of a subagent are results. Whether they were taken. */
export function routeLatePlaytestResult(hub: Hub, ctx: FrameContext, text: string): boolean {
  if (hub.playtestPanel.resolveResultTarget(ctx.targetChatId).panelId === null) return false;
  hub.setPlaytestResult(text, ctx.targetChatId);
  return true;
}

export function onPlaytestEvent(hub: Hub, ctx: FrameContext): void {
  const { event, message } = ctx.msg;
  console.log('[PLAYTEST] Received playtest_event:', event);
  if (event === 'start') hub.showPlaytestPanel(ctx.targetChatId);
  else if (event === 'stop')
    hub.hidePlaytestPanel(tagUsageReset(hub, ctx, readText(message)), ctx.targetChatId);
  else console.log('[PLAYTEST] Unknown event type, not start or stop!');
}

export function onPlaytestScript(hub: Hub, ctx: FrameContext): void {
  const { scriptId, runContext, code } = ctx.msg;
  console.log('[PLAYTEST] Received playtest_script:', runContext, readText(code).length);
  hub.addPlaytestScript(readText(scriptId), readText(runContext), readText(code), ctx.targetChatId);
}

export function onPlaytestScriptUpdate(hub: Hub, ctx: FrameContext): void {
  const { scriptId, screenshots } = ctx.msg;
  const count = Array.isArray(screenshots) ? screenshots.length : 0;
  console.log('[PLAYTEST] Received playtest_script_update:', scriptId, count);
  hub.addPlaytestScriptScreenshots(readText(scriptId), screenshots, ctx.targetChatId);
}

export function onPlaytestResult(hub: Hub, ctx: FrameContext): void {
  const result = tagUsageReset(hub, ctx, readReply(ctx.msg.content, 'message') || readText(ctx.msg.message));
  console.log('[PLAYTEST] Received playtest_result:', result.slice(0, LOGGED_CHARACTERS));
  hub.setPlaytestResult(result, ctx.targetChatId);
}
