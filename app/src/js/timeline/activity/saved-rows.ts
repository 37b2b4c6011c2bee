/** The activity rows of a timeline, which bring the rows back whenever the chat is drawn again. */

import type { Hub } from '../../core/hub.ts';
import type { StatusItem } from '../../core/records.ts';
import { isTempPath } from '../../core/text.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import { ensureTimelineForChat } from '../list/timeline-writer.ts';
import { isVagueActivityStatusText } from './activity-kinds.ts';
import { capCommandText } from './command-text.ts';
import { continuesItem, rememberStep, stepOf } from './running-step.ts';
import { isRuntimeSetup } from './runtime-setup.ts';
import { describeCutOffStep, findOpenInTurn, settleOpenStatusItems } from './settle.ts';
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

    const step = { label, detail, command };
    const text = joinStatusText(label, detail);
    const timeline = ensureTimelineForChat(chat);
    const open = findOpenInTurn(timeline, (item) => continuesItem(item, step));
    if (open) {
      open.text = text;
      if (command) open.command = capCommandText(command);
      rememberStep(open, step);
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
      rememberStep(item, step);
      timeline.push(item);
      this.hub.projectManager.queueMessage(chatId, item);
    }
    this.hub.saveChats();
  }

  /** Only the stored text changes. The step stays open, and ends as any other if the exit is called off. */
  markAsCutOff(chatId: string): void {
    const open = findOpenInTurn(
      this.hub.store.getChatById(chatId)?.timeline ?? [],
      (item) => !isRuntimeSetup(item),
    );
    const text = open && describeCutOffStep(open);
    if (!text || text === open.text) return;
    rememberStep(open, stepOf(open));
    open.text = text;
    saveChangedChat(this.hub, chatId);
  }

  finalize(chatId: string): void {
    this.headlines.clear(chatId, { flush: true });
    const timeline = this.hub.store.getChatById(chatId)?.timeline;
    if (!timeline || !settleOpenStatusItems(timeline)) return;
    saveChangedChat(this.hub, chatId);
  }
}
