/** What the whole document listens to. */
import { showChatRow } from '../chats/navigation/sidebar.ts';
import type { Hub } from '../core/hub.ts';
import { findProjectByChatId } from '../core/project-of-chat.ts';
import { closestToTarget, findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { findTopModal, findWrittenText } from '../ui/modals.ts';
import { dialogClosers } from './bind.ts';

export function wireMisc(hub: Hub): void {
  document.addEventListener('click', (event) => closeMenus(hub, event));
  document.addEventListener('keydown', (event) => onShortcut(hub, event));
  hub.dragDrop.setup();
}

function closeMenus(hub: Hub, event: MouseEvent): void {
  hub.rojoManager.hideContextMenu();
  if (!closestToTarget(event, '#slash-command-menu, #input-message')) hub.slashCommandManager.hide();
}

function onShortcut(hub: Hub, event: KeyboardEvent): void {
  if (isComposing(event)) return;
  if (event.key === 'Escape' && !event.repeat) closeTopDialog(hub);
  if (event.altKey && (event.key === 'ArrowUp' || event.key === 'ArrowDown')) {
    event.preventDefault();
    uncoverChat(hub);
    void hub.navigateChat(event.key === 'ArrowUp' ? -1 : 1);
  }
  if ((event.ctrlKey || event.metaKey) && (event.key === 't' || event.key === 'n')) {
    event.preventDefault();
    uncoverChat(hub);
    createChatBesideActive(hub);
  }
}

/** Only the top one: one below it may hold typed text, which goes with its own Cancel alone. */
function closeTopDialog(hub: Hub): void {
  const modal = findTopModal();
  if (!findWrittenText(modal)) dialogClosers(hub).get(modal?.id ?? '')?.();
}

/** For the chat that is opened next. */
function uncoverChat(hub: Hub): void {
  closeTopDialog(hub);
  finishName();
}

/** A name that is edited in the sidebar keeps the keyboard, and would take what is written for the next chat. */
function finishName(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement && field.matches('.name-input'))) return;
  field.blur();
  findById('input-message')?.focus();
}

function createChatBesideActive(hub: Hub): void {
  const project = findProjectByChatId(hub.projects, hub.activeChat?.id);
  const chat = project ? hub.chatManager.createInProject(project.id) : hub.createNewChat();
  if (chat) showChatRow(chat.id);
}
