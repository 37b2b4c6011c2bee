/** The sidebar's list of projects and chats. */
import type { Hub } from '../core/hub.ts';
import type { Chat } from '../core/records.ts';
import { el } from '../ui/dom.ts';

/** Without repeated ids, newest first. */
export function getSortedChats(chats: readonly Chat[]): Chat[] {
  const byId = new Map<string, Chat>();
  for (const chat of chats) {
    // The first entry of a repeated id wins, even when a later one carries a newer `updatedAt`.
    if (!byId.has(chat.id)) byId.set(chat.id, chat);
  }
  // A chat with neither stamp counts as 0 and sorts last; without that 0 the subtraction below
  // could give NaN.
  const changedAt = (chat: Chat) => chat.updatedAt || chat.createdAt || 0;
  return [...byId.values()].sort((a, b) => changedAt(b) - changedAt(a));
}

/**
 * Replaces every row, so a focused row drops out of the document. `captureFocus` has to run before
 * this and the function it returns afterwards; it finds rows again by the classes and data
 * attributes set here.
 */
export function renderList(hub: Hub): void {
  const list = document.getElementById('chat-list');
  // `toReversed` copies, so `hub.projects` keeps its order while its last project is shown on top.
  const rows = hub.projects.toReversed().map((project) =>
    el(
      'section',
      { class: 'project-folder', dataset: { projectId: project.id } },
      el('div', { class: 'side-row project-header' }, el('span', { class: 'project-name' }, project.name)),
      el(
        'div',
        { class: 'project-chats-list' },
        getSortedChats(project.chats).map((chat) =>
          el(
            'button',
            {
              class: `side-row chat-item${chat.id === hub.store.get('activeChatId') ? ' active' : ''}`,
              type: 'button',
              dataset: { chatId: chat.id },
              on: { click: () => void hub.setActiveChat(chat.id, project.id) },
            },
            el('span', { class: 'chat-item-title' }, chat.title),
          ),
        ),
      ),
    ),
  );
  list?.replaceChildren(...rows);
}
