/** Nothing turns plan mode on any more. What stored chats hold of it stays readable, and can still be answered. */

import { isStalePlanModeResponseError } from '../../conversation/errors/detection-text.ts';
import type { PlanModeManagerApi } from '../../core/contracts/cards.ts';
import type { Hub } from '../../core/hub.ts';
import type { AskQuestionItem, Chat, PlanEnterItem, PlanReviewItem } from '../../core/records.ts';
import { ComposerDock } from './composer-dock.ts';
import {
  forgetDecisions,
  persistChatMutation,
  sendLostDecisionsAsPrompts,
  sendRefusedDecisionAsPrompt,
} from './decisions.ts';
import { renderAskQuestion, renderPlanEnter, renderPlanReview } from './plan-cards.ts';
import { applyDesync, applyReply, applyTurnEnd, isPlanning, setPlanning } from './plan-state.ts';

export class PlanModeManager implements PlanModeManagerApi {
  private readonly dock: ComposerDock;

  constructor(private readonly hub: Hub) {
    this.dock = new ComposerDock(hub);
    hub.store.turns.onEnded(({ chatId, request, reason }) => {
      const chat = hub.store.getChatById(chatId);
      // A turn that no prompt has begun is one that a decision has.
      if (chat && !request && (reason === 'done' || reason === 'stopped')) forgetDecisions(chat);
    });
  }

  /** The phase shows nowhere, so it waits for the chat's next save. */
  handleWorkingHint(chatId: string, label: string, detail: string): void {
    const chat = this.hub.store.getChatById(chatId);
    const text = detail ? `${label} - ${detail}` : label;
    if (chat && text && isPlanning(chat)) setPlanning(chat, true, text);
  }

  handleAssistantOutput(chatId: string, text: string): void {
    this.change(chatId, (chat) => applyReply(chat, text, this.hub.isChatProcessing(chatId)));
  }

  handleSessionFinished(chatId: string, reason: 'done' | 'stopped' | 'error', text = ''): void {
    // The refusal of one answer leaves the chat's other questions open.
    const outcome = isStalePlanModeResponseError(text) ? 'done' : reason;
    this.change(chatId, (chat) => applyTurnEnd(chat, outcome));
  }

  handleReconnect(): void {
    sendLostDecisionsAsPrompts(this.hub);
  }

  handlePlanModeResponseDesynced(chatId: string): void {
    this.change(chatId, applyDesync);
    const chat = this.hub.store.getChatById(chatId);
    if (chat) sendRefusedDecisionAsPrompt(this.hub, chat);
  }

  renderPlanEnter(item: PlanEnterItem): HTMLElement {
    return renderPlanEnter(this.hub, item);
  }

  renderPlanReview(item: PlanReviewItem): HTMLElement {
    return renderPlanReview(this.hub, item);
  }

  renderAskQuestion(item: AskQuestionItem): HTMLElement {
    return renderAskQuestion(item);
  }

  syncComposerDock(): void {
    this.dock.sync();
  }

  private change(chatId: string, rule: (chat: Chat) => boolean): void {
    const chat = this.hub.store.getChatById(chatId);
    if (chat && rule(chat)) persistChatMutation(this.hub, chat);
  }
}
