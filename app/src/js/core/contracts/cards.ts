/** Playtest cards and plan-mode items, as other features use them. */
import type { AskQuestionItem, Chat, PlanEnterItem, PlanReviewItem, PlaytestItem } from '../records.ts';

export interface PlaytestPanelApi {
  show(chatId: string | null): void;
  hide(finalMessage?: string): void;
  setResult(message: string, chatId?: string | null): void;
  updateStatus(text: string): void;
  addScript(scriptId: string, runContext: string, code: string, chatId?: string | null): void;
  addScriptScreenshots(
    scriptId: string,
    screenshots: { path: string; filename?: string }[],
    chatId?: string | null,
  ): void;
  createElement(item: PlaytestItem): HTMLElement;
  /** The card that a result belongs to: both ids, or none. */
  resolveResultTarget(chatId: string | null): { panelId: string | null; chatId: string | null };
  getLatestResultMessage(chatId: string | null): string;
}

export interface PlanModeManagerApi {
  handleAssistantOutput(chatId: string, text: string): void;
  handleSessionFinished(chatId: string, reason: 'done' | 'stopped' | 'error'): void;
  handlePlanModeResponseDesynced(chatId: string): void;
  handleWorkingHint(chatId: string, label: string, detail: string): void;
  getLatestPendingQuestionId(chat: Chat): string | null;
  renderAskQuestion(item: AskQuestionItem, latest: boolean): HTMLElement;
  renderPlanReview(item: PlanReviewItem): HTMLElement;
  renderPlanEnter(item: PlanEnterItem): HTMLElement;
  syncComposerDock(): void;
}
