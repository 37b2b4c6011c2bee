/** What a playtest reports while it runs, and where its results go. */
import type { Hub } from '../../core/hub.ts';
import { readText } from '../../core/outside-values.ts';
import type { FrameContext } from './frame-context.ts';
import { readFields, readReply } from './payload.ts';

/** Enough of a long result to know it by. */
export const LOGGED_CHARACTERS = 100;

/** Whether a playtest card can take what the chat's agents report. The card of another chat never does. */
export function hasResolvablePlaytestTarget(hub: Hub, ctx: FrameContext): boolean {
  const { panelId, chatId } = hub.playtestPanel.resolveResultTarget(ctx.targetChatId);
  return panelId !== null && chatId !== null && (chatId === ctx.targetChatId || ctx.targetChatId === null);
}

function isOwnPlaytestActive(hub: Hub, ctx: FrameContext): boolean {
  const owner = hub.store.get('activePlaytestChatId');
  return hub.isPlaytestActive() && (!owner || !ctx.targetChatId || owner === ctx.targetChatId);
}

/** During a playtest, and after it, the words of a subagent are results. Whether they were taken. */
export function routeToPlaytest(hub: Hub, ctx: FrameContext, text: string): boolean {
  const hasTarget = hasResolvablePlaytestTarget(hub, ctx);
  if (hasTarget && text.trim()) hub.setPlaytestResult(text.trim(), ctx.targetChatId);
  return hasTarget || isOwnPlaytestActive(hub, ctx);
}

export function onPlaytestEvent(hub: Hub, ctx: FrameContext): void {
  const { event, message } = ctx.msg;
  console.log('[PLAYTEST] Received playtest_event:', event);
  if (event === 'start') hub.showPlaytestPanel(ctx.targetChatId);
  else if (event === 'stop') hub.hidePlaytestPanel(readText(message));
  else console.log('[PLAYTEST] Unknown event type, not start or stop!');
}

export function onPlaytestScript(hub: Hub, ctx: FrameContext): void {
  const { scriptId, runContext, code } = ctx.msg;
  console.log('[PLAYTEST] Received playtest_script:', runContext, readText(code).length);
  hub.addPlaytestScript(
    readText(scriptId),
    runContext === 'server' ? 'server' : 'client',
    readText(code),
    ctx.targetChatId,
  );
}

export function onPlaytestScriptUpdate(hub: Hub, ctx: FrameContext): void {
  const { scriptId, screenshots } = ctx.msg;
  const pictures = (Array.isArray(screenshots) ? screenshots : [])
    .map((picture: unknown) => {
      const { path, filename } = readFields(picture);
      return { path: readText(path), filename: readText(filename) || undefined };
    })
    .filter(({ path }) => path !== '');
  console.log('[PLAYTEST] Received playtest_script_update:', scriptId, pictures.length);
  hub.addPlaytestScriptScreenshots(readText(scriptId), pictures, ctx.targetChatId);
}

export function onPlaytestResult(hub: Hub, ctx: FrameContext): void {
  const result = readReply(ctx.msg.content, 'message') || readText(ctx.msg.message);
  console.log('[PLAYTEST] Received playtest_result:', result.slice(0, LOGGED_CHARACTERS));
  if (result.trim() && hasResolvablePlaytestTarget(hub, ctx)) hub.setPlaytestResult(result, ctx.targetChatId);
}
