/** The row of a chat whose turn waits until the runtime of the managed route is installed. */
import type { Hub } from '../core/hub.ts';
import type { Chat, StatusItem } from '../core/records.ts';
import { createSpinner } from '../status-manager/live-row.ts';
import { nextStatusId } from '../status-manager/status-ids.ts';
import { el } from '../ui/dom.ts';
import { clampPercent, createProgressBar } from './compaction.ts';
import { appendLive, findTagged, isOnScreen, messageList } from './message-list.ts';
import { saveChangedChat } from './saved-changes.ts';
import { addToTimeline } from './timeline-writer.ts';

const LABEL = 'Setting up Quorvex runtime...';
const SIZE_SEPARATOR = ' · ';

export function isRuntimeSetup(item: StatusItem): boolean {
  return String(item.text).startsWith(LABEL);
}

export function beginRuntimeSetup(app: Hub, chat: Chat, detail: string): StatusItem | null {
  const item = addToTimeline(
    app,
    { type: 'status', id: nextStatusId(), text: `${LABEL} ${detail}`, finalized: false },
    chat,
  );
  if (item?.type !== 'status') return null;
  if (isOnScreen(app, chat.id)) appendLive(app, createRuntimeSetupElement(item));
  return item;
}

/** Not worth a save of the chat. */
export function updateRuntimeSetup(app: Hub, chatId: string, item: StatusItem, detail: string): void {
  item.text = `${LABEL} ${detail}`;
  const row = isOnScreen(app, chatId) && findRow(item);
  if (row) showDetail(row, detail);
}

export function removeRuntimeSetup(app: Hub, chatId: string, item: StatusItem): void {
  const timeline = app.store.getChatById(chatId)?.timeline;
  const index = timeline?.indexOf(item) ?? -1;
  if (index < 0) return;
  timeline?.splice(index, 1);
  saveChangedChat(app, chatId, () => findRow(item)?.remove());
}

export function createRuntimeSetupElement(item: StatusItem): HTMLElement {
  const row = el(
    'div',
    {
      class: 'message assistant message-status message-compaction quorvex-runtime-setup status-active',
      dataset: { timelineStatusId: item.id },
    },
    el(
      'div',
      { class: 'message-content compaction-content' },
      el(
        'div',
        { class: 'compaction-row' },
        createSpinner(),
        el('span', { class: 'status-text compaction-title' }, LABEL),
        el('span', { class: 'compaction-percent' }),
      ),
      createProgressBar('', null),
      el('div', { class: 'compaction-detail' }),
    ),
  );
  showDetail(row, item.text.slice(LABEL.length).trim());
  return row;
}

function findRow(item: StatusItem): HTMLElement | null {
  const list = messageList();
  return list && findTagged(list, 'data-timeline-status-id', item.id);
}

/** The spinner stays: a new one would begin its turn anew with each report. */
function showDetail(row: HTMLElement, detail: string): void {
  const percent = parseManagedRuntimeSetupPercent(detail);
  const [, size] = detail.split(SIZE_SEPARATOR);
  const texts = {
    '.compaction-percent': percent === null ? detail || 'Working' : `${Math.round(percent)}%`,
    '.compaction-detail': size
      ? `Installing the local runtime used by Quorvex Credits (${size}). This only needs to happen once; an interrupted download resumes.`
      : 'Installing the local runtime used by Quorvex Credits. This only needs to happen once.',
  };
  for (const [part, text] of Object.entries(texts)) row.querySelector(part)?.replaceChildren(text);
  row
    .querySelector('.compaction-progress-bar')
    ?.replaceWith(createProgressBar('Quorvex runtime setup progress', percent));
}

export function parseManagedRuntimeSetupPercent(detail: string): number | null {
  return clampPercent(/(\d+(?:\.\d+)?)\s*%/.exec(detail)?.[1]);
}
