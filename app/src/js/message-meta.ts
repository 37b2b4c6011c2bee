/** How a timeline divides into turns, what a turn cost, and how times and branches are worded. */
export { getChatBranchLabel, isBranchTitle } from './message-meta/branches.ts';
export { findTurnCostItem, settleTurnCostOnReply, TURN_COST_FIELDS } from './message-meta/costs.ts';
export { formatMessageTimestamp, formatMessageTimestampLong } from './message-meta/times.ts';
export {
  collectTurnReplyText,
  findTimelineIndexById,
  getLatestTurnMessageIndex,
  getTurnBoundsByMessageIndex,
  getTurnFooterItems,
  isReplyItem,
  isSteerItem,
  looksLikeSteer,
  opensTurn,
} from './message-meta/turns.ts';
