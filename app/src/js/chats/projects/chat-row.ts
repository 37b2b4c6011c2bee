/** One chat in the sidebar. Clicks and keys are the list's affair. */

import type { Chat } from '../../core/records.ts';
import { getChatBranchLabel } from '../../timeline/turns/branches.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { getProviderMarkSvg } from '../../ui/provider-marks.ts';
import { isNewChatTitle } from '../lifecycle/new-chat.ts';

export interface ChatRowView {
  chatId: string;
  projectId: string;
  isPinned: boolean;
  title: string;
  isBranch: boolean;
  provider: string;
  isProcessing: boolean;
  /** Names the project on pinned rows, which stand outside it. */
  projectLabel: string;
  isEdited: boolean;
}

export function viewChatRow(
  chat: Chat,
  projectId: string,
  state: { isProcessing: boolean; isPinned?: boolean; projectLabel?: string; isEdited?: boolean },
): ChatRowView {
  const branch = getChatBranchLabel(chat);
  return {
    chatId: chat.id,
    projectId,
    title: branch.isBranch ? branch.title : (chat.title ?? ''),
    isBranch: branch.isBranch,
    provider: chat.provider ?? '',
    isProcessing: state.isProcessing,
    isPinned: state.isPinned === true,
    projectLabel: state.projectLabel ?? '',
    isEdited: state.isEdited === true,
  };
}

/** An untouched chat has none: which provider will answer isn't settled yet. */
function drawMark(title: string, provider: string): HTMLElement | null {
  if (isNewChatTitle(title)) return null;
  const mark = getProviderMarkSvg(provider);
  return el('span', { class: 'chat-item-icon' }, mark ? fromMarkup(mark) : icon('message-circle'));
}

/** What is typed into a name field outlives every render: the new row takes over the field of the old one. */
export function renderItem(view: ChatRowView, nameField: HTMLInputElement | null = null): HTMLElement {
  const { chatId, projectId, title, isBranch, isProcessing, isPinned, projectLabel, isEdited } = view;
  const state = `${isPinned ? ' chat-item--pinned' : ''}${isProcessing ? ' processing' : ''}${isEdited ? ' editing' : ''}`;
  const label = `${isEdited ? 'Rename' : 'Open'} ${title}${isProcessing ? ' (working)' : ''}`;
  return el(
    'div',
    {
      class: `side-row chat-item${state}`,
      tabIndex: 0,
      attrs: { role: 'button', 'aria-label': label, 'aria-keyshortcuts': 'F2' },
      dataset: { chatId, projectId },
    },
    drawMark(title, view.provider),
    el(
      'div',
      { class: 'chat-item-content' },
      isEdited
        ? (nameField ?? drawNameField(view))
        : [
            isBranch && el('span', { class: 'chat-item-branch', title: 'Branched chat' }, 'branch'),
            el('span', { class: 'chat-item-title', dir: 'auto' }, title),
            projectLabel && el('span', { class: 'chat-item-project', dir: 'auto' }, projectLabel),
          ],
    ),
    drawTrailing(view),
  );
}

function drawNameField({ chatId, title }: ChatRowView): HTMLInputElement {
  return el('input', {
    class: 'name-input chat-name-input',
    type: 'text',
    dir: 'auto',
    // A field drops line breaks, and would join the words beside them.
    attrs: { 'aria-label': 'Chat name', value: title.replace(/\s+/g, ' ') },
    dataset: { chatId },
  });
}

function drawTrailing({ isProcessing, isPinned }: ChatRowView): HTMLElement {
  const pinTitle = isPinned ? 'Unpin chat' : 'Pin chat';
  return el(
    'div',
    { class: 'chat-item-trailing' },
    isProcessing &&
      el(
        'span',
        { class: 'chat-item-status', title: 'Working' },
        el('span', { class: 'chat-item-spinner spin' }),
      ),
    el(
      'div',
      { class: 'chat-item-actions row-actions' },
      el(
        'button',
        {
          class: 'row-btn chat-item-pin',
          type: 'button',
          title: pinTitle,
          attrs: { 'aria-label': pinTitle, 'aria-pressed': isPinned },
        },
        icon('pin', { size: 14, solid: isPinned }),
      ),
      !isProcessing &&
        el(
          'button',
          {
            class: 'row-btn chat-item-delete',
            type: 'button',
            title: 'Delete chat',
            attrs: { 'aria-label': 'Delete chat' },
          },
          icon('trash-2', { size: 14 }),
        ),
    ),
  );
}
