/** What bounds the view of a timeline, and the texts that belong to it. */

/** Items drawn when a chat is opened: its newest. */
export const TIMELINE_INITIAL_CHUNK_SIZE = 20;
export const TIMELINE_LOAD_CHUNK_SIZE = 80;
/** Items of such a chunk that are drawn in one frame. */
export const TIMELINE_LOAD_SLICE_SIZE = 20;
/** Scrolled this near to its top, the chat loads older items. */
export const TIMELINE_LOAD_TRIGGER_PX = 96;
/** Elements kept in the list while a long turn adds more. */
export const TIMELINE_LIVE_MOUNTED_CAP = 200;
/** How a drawn element names its item. */
export const TIMELINE_TAGGED_SELECTOR =
  '[data-timeline-item-id], [data-timeline-status-id], [data-status-id]';
/** Older diff cards start collapsed: colouring many of them would hold up the chat. */
export const EXPANDED_RECENT_DIFF_CARDS = 3;

/** Replies with such a text are the helper's notes on plan mode, not answers. */
export const PLAN_MODE_STATUS_TEXTS: ReadonlySet<string> = new Set([
  'Entered plan mode.',
  'Exited plan mode. Plan ready for review.',
]);

export const COMPACTION_ACTIVE_TEXT = 'Compacting conversation history';
export const COMPACTION_DONE_TEXT = 'Compacted conversation history';
export const FALLBACK_PROCESSING_TEXT = 'Working';
export const RUNTIME_SETUP_LABEL = 'Setting up Quorvex runtime...';
