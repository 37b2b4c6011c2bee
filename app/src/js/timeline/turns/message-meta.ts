/** How a timeline divides into turns, what a turn cost, and how times and branches are worded. */
export { getChatBranchLabel, isBranchTitle } from './branches.ts';
export { findTurnCostItem, settleTurnCostOnReply, TURN_COST_FIELDS } from './costs.ts';
export { formatMessageTimestamp, formatMessageTimestampLong } from './times.ts';
export {
  collectTurnReplyText,
  findTimelineIndexById,
  getLatestTurnMessageIndex,
  getTurnBoundsByMessageIndex,
  getTurnFooterItems,
  isReplyItem,
  isSteerItem,
  opensTurn,
} from './turns.ts';
