/** Finished work behind one quiet header: "Worked for 2m 57s". */
export {
  animateTurnWorkClosing,
  createTurnWorkElement,
  ensureWorkIsDrawn,
  installTurnWorkToggle,
  keepFoldOpen,
  moveIntoFold,
  putWorkAbove,
} from './fold-element.ts';
export {
  formatWorkedDuration,
  planTurnWork,
  type TurnFold,
  turnWorkLabel,
} from './fold-plan.ts';
