/** What the whole document listens to. */
import type { Hub } from '../core/hub.ts';
import { findProjectByChatId } from '../core/project-of-chat.ts';
import { closestToTarget, findById } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { findTopModal, findWrittenText } from '../ui/modals.ts';
import { isSetupUp, isShown } from '../ui/screens.ts';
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
  // In the fields of what covers the chats these are cursor keys on macOS, and a dialog may ask about the chat behind it.
  const isCovered = isShown('settings-modal') || isSetupUp() || findTopModal() !== undefined;
  if (!isCovered && event.altKey && (event.key === 'ArrowUp' || event.key === 'ArrowDown')) {
    event.preventDefault();
    finishName();
    hub.navigateChat(event.key === 'ArrowUp' ? -1 : 1);
  }
  if ((event.ctrlKey || event.metaKey) && (event.key === 't' || event.key === 'n')) {
    event.preventDefault();
    if (isCovered) return;
    finishName();
    createChatBesideActive(hub);
  }
}

/** Only the top one: one below it may hold typed text. A line is soon typed again, but a text goes with its own Cancel alone. */
function closeTopDialog(hub: Hub): void {
  const modal = findTopModal();
  if (!(findWrittenText(modal) instanceof HTMLTextAreaElement)) dialogClosers(hub).get(modal?.id ?? '')?.();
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
  if (project) hub.chatManager.createInProject(project.id);
  else hub.createNewChat();
}
