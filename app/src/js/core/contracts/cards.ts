/** Playtest cards and plan-mode items, as other features use them. */
import type { AskQuestionItem, PlanEnterItem, PlanReviewItem, PlaytestItem } from '../records.ts';

export interface PlaytestTarget {
  panelId: string | null;
  chatId: string | null;
}

/** `chatId` is the chat of a frame, whose cards alone it reaches; null for a frame that names none. */
export interface PlaytestPanelApi {
  show(chatId: string | null): void;
  hide(finalMessage?: string, chatId?: string | null): void;
  setResult(message: string, chatId?: string | null): void;
  /** Tells on the running card what the agent does; never stored. */
  updateStatus(text: string, chatId?: string | null): void;
  /** Whether a playtest of the chat runs: its card shows what the chat's turn is doing, and no activity rows begin. */
  isRunningIn(chatId: string): boolean;
  /** Whether a card of the chat on screen shows what its turn is doing, in place of activity rows. */
  isRunningOnScreen(): boolean;
  addScript(scriptId: string, runContext: string, code: string, chatId?: string | null): void;
  /** The list as the frame has it. */
  addScriptScreenshots(scriptId: string, screenshots: unknown, chatId?: string | null): void;
  createElement(item: PlaytestItem): HTMLElement;
  /** The card of the chat's last turn. */
  resolvePlaytestTarget(chatId: string | null): PlaytestTarget;
  /** The chat's newest card: a result may come after its turn. */
  resolveResultTarget(chatId: string | null): PlaytestTarget;
  getLatestResultMessage(chatId: string | null): string;
}

export interface PlanModeManagerApi {
  handleAssistantOutput(chatId: string, text: string): void;
  /** `text` tells what went wrong. */
  handleSessionFinished(chatId: string, reason: 'done' | 'stopped' | 'error', text?: string): void;
  /** The helper knows of no decision that an earlier connection has carried. */
  handleReconnect(): void;
  handlePlanModeResponseDesynced(chatId: string): void;
  handleWorkingHint(chatId: string, label: string, detail: string): void;
  renderAskQuestion(item: AskQuestionItem): HTMLElement;
  renderPlanReview(item: PlanReviewItem): HTMLElement;
  renderPlanEnter(item: PlanEnterItem): HTMLElement;
  syncComposerDock(): void;
}
