/** Activity rows drawn from a timeline. */
import { BLENDER_IMPORT_LABEL } from '../../cards/blender/blender-import-progress.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, StatusItem } from '../../core/records.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { statusCommandHTML } from '../../ui/status-command.ts';
import { FALLBACK_PROCESSING_TEXT } from '../list/constants.ts';
import { markRowLive } from './live-row.ts';
import { bareLabelNodes, renderScriptsStatus, updateStatusText, updateStatusWithFlip } from './row-text.ts';
import { stepOf } from './running-step.ts';
import { collapseMultilineDetail, settledStatusText, splitSavedText } from './wording.ts';

/** The row that stands in for a silent turn is in no timeline. */
type DrawnStatus = Omit<StatusItem, 'id'> & { id?: string };

/** Live only when it is the row that was chosen to spin; an open row of an earlier turn draws as finished. */
export function createStatusElement(hub: Hub, item: DrawnStatus, mayBeLive = false): HTMLElement {
  const chat = hub.store.getActiveChat();
  // A row is live only while its chat is being processed, so one left open by a turn that is over
  // gets 'status-done'. The null check also guarantees that a live row has a chat, which the
  // import progress below needs for its id.
  const isLive = mayBeLive && !item.finalized && chat !== null && hub.store.isChatProcessing(chat.id);
  const text = el('span', { class: 'status-text' });
  const content = el('div', { class: 'message-content status-content' }, text);
  const row = el(
    'div',
    {
      class: `message assistant message-status ${isLive ? 'status-active' : 'status-done'}`,
      dataset: { timelineStatusId: item.id },
    },
    content,
  );
  // An item that is open but not live still reads as finished: its text goes through
  // settledStatusText for display, while the item itself stays open. A headline is shown as it
  // stands in both cases.
  if (isLive) {
    markRowLive(row, item);
    showLiveText(text, item, chat);
  } else if (item.thinkingHeadline) text.textContent = item.thinkingHeadline;
  else
    showSavedText(
      text,
      item.finalized ? item.text : settledStatusText(collapseMultilineDetail(item.text)),
      chat,
    );
  content.append(fromMarkup(statusCommandHTML(item.command, item.commandOutput)));
  if (isLive && item.text.startsWith(BLENDER_IMPORT_LABEL))
    hub.statusManager.resumeBlenderImportProgress(row, chat.id);
  return row;
}

function showLiveText(element: HTMLElement, item: DrawnStatus, chat: Chat | null): void {
  const { label, detail } = stepOf(item);
  if (item.thinkingHeadline) updateStatusWithFlip(element, '', item.thinkingHeadline);
  else updateStatusText(element, label, detail, chat);
}

/**
 * Text such as 'Read L1-4,9 game.A' splits off game.A as the detail, which renderScriptsStatus may
 * draw. 'Read game.A' yields no detail, so the whole text goes in as a bare label; the same
 * happens when renderScriptsStatus returns false, so no words are lost.
 */
function showSavedText(element: HTMLElement, text: string, chat: Chat | null): void {
  const { label, detail } = splitSavedText(text);
  if (!detail || !renderScriptsStatus(element, label, detail, chat)) {
    element.replaceChildren(...bareLabelNodes(text));
  }
}

export function createFallbackProcessingStatusElement(hub: Hub, chatId: string): HTMLElement {
  // Taking the recorded start keeps the timestamp the same when the row is drawn again in
  // mid-turn; the current time serves only when no start is recorded.
  const timestamp = hub.processingStartedAt.get(chatId) ?? Date.now();
  const row = createStatusElement(
    hub,
    { type: 'status', text: FALLBACK_PROCESSING_TEXT, finalized: false, timestamp },
    true,
  );
  row.dataset.synthetic = 'true';
  return row;
}
