/** The activity rows of a timeline, which bring the rows back whenever the chat is drawn again. */

import type { Hub } from '../../core/hub.ts';
import type { StatusItem } from '../../core/records.ts';
import { isTempPath } from '../../core/text.ts';
import { matchSearchLabel } from '../folds/step-kinds.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { ensureTimelineForChat } from '../list/timeline-writer.ts';
import { isVagueActivityStatusText } from './activity-kinds.ts';
import { capCommandText } from './command-text.ts';
import { isAnotherCall, rememberStep } from './running-step.ts';
import { findOpenInTurn, settleOpenStatusItems } from './settle.ts';
import { nextStatusId } from './status-ids.ts';
import type { ThinkingHeadlines } from './thinking-headlines.ts';
import {
  joinStatusText,
  mapPathToGamePath,
  normalizeScriptMirrorStatus,
  normalizeScriptStatusLabel,
} from './wording.ts';

export class SavedRows {
  constructor(
    private readonly hub: Hub,
    private readonly headlines: ThinkingHeadlines,
  ) {}

  /** One hint for a chat that isn't on screen. */
  save(chatId: string, hintLabel: string, hintDetail: string, command: string): void {
    if (hintDetail && isTempPath(hintDetail)) return;
    const chat = this.hub.store.getChatById(chatId);
    if (!chat) return;
    const mirrored = normalizeScriptMirrorStatus(hintLabel, hintDetail);
    const detail = mapPathToGamePath(mirrored.detail, chat);
    const label = normalizeScriptStatusLabel(mirrored.label, detail, chat);
    // Without a spinner to feed it would only be noise later.
    if (!detail && !command && isVagueActivityStatusText(label)) return;
    // Before the new step, so that it can't land after it.
    this.headlines.finalizePendingThinkingHeadlineInChat(chatId);

    const text = joinStatusText(label, detail);
    const timeline = ensureTimelineForChat(chat);
    const open = findOpenInTurn(timeline, (item) => item.text.startsWith(label));
    if (open && !isNewStep(open, label, text, command)) {
      open.text = text;
      if (command) open.command = capCommandText(command);
      rememberStep(open, { label, detail, command });
    } else {
      settleOpenStatusItems(timeline);
      const item: StatusItem = {
        type: 'status',
        id: nextStatusId(),
        text,
        finalized: false,
        timestamp: Date.now(),
        ...(command && { command: capCommandText(command) }),
      };
      rememberStep(item, { label, detail, command });
      timeline.push(item);
      this.hub.projectManager.queueMessage(chatId, item);
    }
    this.hub.saveChats();
  }

  finalize(chatId: string): void {
    this.headlines.clear(chatId, { flush: true });
    const timeline = this.hub.store.getChatById(chatId)?.timeline;
    if (!timeline || !settleOpenStatusItems(timeline)) return;
    saveChangedChat(this.hub, chatId);
  }
}

/** A search has one row for each target, a command one for each call; any other step changes its row. */
function isNewStep(open: StatusItem, label: string, text: string, command: string): boolean {
  return (matchSearchLabel(label) !== null && open.text !== text) || isAnotherCall(open, command);
}
