/** Reasoning of the agent's model: read from frames, kept as one item for each thought, shown as a block that opens. */
export {
  createThinkingElement,
  installThinkingToggle,
  syncThinkingElement,
} from './thinking-block/element.ts';
export { extractThinkingStatusHeadline, getThinkingStatusHeadline } from './thinking-block/headline.ts';
export {
  getThinkingPreviewText,
  getThinkingTitle,
  hasStreamingThinkingItem,
  isThinkingItemCollapsed,
  isThinkingItemStreaming,
  markThinkingItemEnded,
  normalizeThinkingContent,
  upsertThinkingTimelineItem,
} from './thinking-block/items.ts';
export { isHideThinkingEnabled, setHideThinkingEnabled } from './thinking-block/setting.ts';
