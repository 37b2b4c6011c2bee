/** The activity rows of a timeline, which bring the rows back whenever the chat is drawn again. */

import type { Hub } from '../../core/hub.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { isTempPath } from '../../core/text.ts';
import { matchSearchLabel, matchStepGroupKind } from '../folds/step-kinds.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { isVagueActivityStatusText } from './activity-kinds.ts';
import { capCommandText } from './command-text.ts';
import { openStatusItems, settleOpenStatusItems } from './settle.ts';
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
    const timeline = this.timelineOf(chat);
    const open = openStatusItems(timeline).findLast((item) => item.text.startsWith(label));
    if (open && !isNewStep(open, label, text, command)) {
      open.text = text;
      if (command) open.command = capCommandText(command);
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

  private timelineOf(chat: Chat): NonNullable<Chat['timeline']> {
    chat.timeline ??= [];
    return chat.timeline;
  }
}

/** A search has one row for each target, Blender work one for each call; any other step changes its row. */
function isNewStep(open: StatusItem, label: string, text: string, command: string): boolean {
  if (matchSearchLabel(label) && open.text !== text) return true;
  const differs = Boolean(command && open.command) && open.command !== capCommandText(command);
  return differs && matchStepGroupKind(text) === 'blender';
}
