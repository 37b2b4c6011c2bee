import type { Hub } from '../../core/hub.ts';
import type { FrameContext } from './frame-context.ts';

/** A script that the agent has edited. The turn goes on. */
export function onScriptDiff(hub: Hub, ctx: FrameContext): void {
  const { path, originalContent, editedContent } = ctx.msg;
  const [before, after] = [originalContent, editedContent].map((text) => String(text ?? '').length);
  console.log('[SCRIPT_DIFF] Received:', path, `${before} to ${after} characters`);
  hub.showDiffPreviewToChat(ctx.msg, ctx.getTargetChat(), ctx.isOnTargetChat);
}
