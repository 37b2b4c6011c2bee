/** Reasoning of the agent's model: read from frames, kept as one item for each thought, shown as a block that opens. */

export { extractThinkingStatusHeadline, getThinkingStatusHeadline } from './headline.ts';
export { isHideThinkingEnabled, setHideThinkingEnabled } from './setting.ts';
export {
  createThinkingElement,
  installThinkingToggle,
  syncThinkingElement,
} from './thinking-element.ts';
export {
  getThinkingPreviewText,
  getThinkingTitle,
  hasStreamingThinkingItem,
  isThinkingItemCollapsed,
  isThinkingItemStreaming,
  markThinkingItemEnded,
  normalizeThinkingContent,
  upsertThinkingTimelineItem,
} from './thinking-items.ts';
