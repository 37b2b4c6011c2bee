import type { ContextUsageOperations } from '../core/hub/composer.ts';
import type { Hub } from '../core/hub.ts';

/** How full a chat's context window is: not kept yet, so there is nothing to show or to clear. */
export const contextUsage: ContextUsageOperations & ThisType<Hub> = {
  renderComposerContextUsage() {},
  updateChatContextUsage() {
    return null;
  },
  clearChatContextUsage() {
    return false;
  },
};
