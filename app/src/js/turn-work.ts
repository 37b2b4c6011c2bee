/** Finished work behind one quiet header: "Worked for 2m 57s". */
export { animateTurnWorkClosing, createTurnWorkElement, installTurnWorkToggle } from './turn-work/element.ts';
export {
  formatWorkedDuration,
  planTurnWork,
  type TurnFold,
  type TurnWorkOptions,
  turnWorkLabel,
} from './turn-work/plan.ts';
