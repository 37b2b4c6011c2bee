/** The command of an activity row: one line that opens into a code card, with the command's output below it. */

import type { Hub } from '../../core/hub.ts';
import { escapeHtml, type SafeMarkup } from '../../core/markup.ts';
import { isOnScreen } from '../../core/on-screen.ts';
import type { StatusItem } from '../../core/records.ts';
import { highlightCode } from '../../ui/code-highlighter.ts';
import { el, fromMarkup } from '../../ui/dom.ts';
import { highlightLua } from '../../ui/lua-highlighter.ts';
import { isKeptOpen, keepOpenState } from '../../ui/open-state.ts';
import { messageList } from '../list/message-list.ts';
import { saveChangedChat } from '../list/saved-changes.ts';
import {
  capCommandText,
  capOutputText,
  DOM_COMMAND_CAP,
  DOM_OUTPUT_EDGE,
  statusCommandsMatch,
} from './command-text.ts';
import { firstOfLine } from './row-text.ts';

/**
 * A chip without stored data is read from its text, which is the whole command only until the chip
 * is first rendered here.
 */
const rawCommandOf = (chip: HTMLElement): string => chip.dataset.rawCommand ?? chip.textContent;

function renderStatusCommandContent(chip: HTMLElement): void {
  const command = rawCommandOf(chip);
  // Stored before the text is cut to its first line, since the rest of the command could not be
  // read back from the chip afterwards.
  chip.dataset.rawCommand = command;
  if (!chip.classList.contains('expanded')) {
    chip.textContent = firstOfLine(command);
    return;
  }
  // The language follows from the box the row stands in: Python inside a Blender step group, Lua
  // anywhere else.
  const isBlender = chip.closest('[data-step-group="blender"]') !== null;
  chip.replaceChildren(fromMarkup(isBlender ? highlightPython(command) : highlightLua(command)));
}

/**
 * Falls back to escaped plain text both when the highlighter returns nothing and when it throws,
 * so the command stays readable.
 */
function highlightPython(command: string): SafeMarkup {
  try {
    return highlightCode(command, 'python') ?? escapeHtml(command);
  } catch (error) {
    console.warn('Command without colours:', error);
    return escapeHtml(command);
  }
}

/**
 * Reuses the row's chip or makes one. A blank command leaves an existing chip as it is, and an
 * open chip stays open because its class is not touched.
 */
export function syncCommandNode(row: HTMLElement, command: string): void {
  const content = row.querySelector('.status-content');
  if (!content || !command.trim()) return;
  let chip = content.querySelector<HTMLElement>('.status-command');
  if (!chip) {
    const attrs = { role: 'button', 'aria-expanded': false };
    chip = el('code', { class: 'status-command', title: 'Click to expand', tabIndex: 0, attrs });
    content.append(chip);
  }
  chip.dataset.rawCommand = command.trim();
  renderStatusCommandContent(chip);
}

/** Gives the output that the helper relays to the newest row with its command. */
export function attachCommandOutput(hub: Hub, chatId: string, command: unknown, output: unknown): void {
  const full = String(command ?? '').trim();
  if (!full || typeof output !== 'string' || !output.trim()) return;
  const item = hub.store
    .getChatById(chatId)
    ?.timeline?.findLast(
      (entry): entry is StatusItem => entry.type === 'status' && statusCommandsMatch(entry.command, full),
    );
  // The row may hold a cut command, so the fuller one replaces it, up to the cap. An output of
  // 10,000 units keeps 4096 at each end and reports 1808 as truncated, if no character is split at
  // the cuts.
  if (item) {
    item.command = capCommandText(full);
    item.commandOutput = capOutputText(output);
    saveChangedChat(hub, chatId);
  }
  // Passes on the uncut texts, because the page has far higher caps than the saved item. This runs
  // even when no item matched.
  if (isOnScreen(hub, chatId)) showOutput(full, output);
}

function showOutput(command: string, output: string): void {
  const chips = [...(messageList()?.querySelectorAll<HTMLElement>('.status-command') ?? [])];
  const chip = chips.findLast((candidate) => statusCommandsMatch(rawCommandOf(candidate), command));
  if (!chip) return;
  chip.dataset.rawCommand = capCommandText(command, DOM_COMMAND_CAP);
  renderStatusCommandContent(chip);
  const text = capOutputText(output, DOM_OUTPUT_EDGE);
  const next = chip.nextElementSibling;
  // A repeated output replaces the text of the block already there instead of adding a second one.
  if (next?.classList.contains('status-command-output')) {
    next.querySelector('.status-command-output-text')?.replaceChildren(text);
    return;
  }
  chip.after(
    el(
      'div',
      { class: 'status-command-output' },
      el('div', { class: 'status-command-output-label' }, 'Output'),
      el('pre', { class: 'status-command-output-text', tabIndex: 0 }, text),
    ),
  );
}

/** Selecting code to copy it ends in a click as well. */
function isSelecting(chip: HTMLElement): boolean {
  const selection = getSelection();
  // The second argument makes a selection that covers only part of the chip count too.
  return selection !== null && !selection.isCollapsed && selection.containsNode(chip, true);
}

function toggle(event: Event): void {
  if (!(event.target instanceof Element)) return;
  const chip = event.target.closest<HTMLElement>('.status-command');
  if (!chip || isSelecting(chip)) return;
  const isOpen = !chip.classList.contains('expanded');
  showOpen(chip, isOpen);
  keepOpenState(commandKeyOf(chip), isOpen);
}

/**
 * The key comes from the timeline item, not the element, so a new element for the same item finds
 * the kept state.
 */
const commandKeyOf = (chip: Element) =>
  `command ${chip.closest<HTMLElement>('.message-status')?.dataset.timelineStatusId}`;

function showOpen(chip: HTMLElement, isOpen: boolean): void {
  // The class must change before rendering, which reads it to choose between the first line and
  // the full code.
  chip.classList.toggle('expanded', isOpen);
  chip.setAttribute('aria-expanded', String(isOpen));
  renderStatusCommandContent(chip);
}

/** For a row that is drawn anew. */
export function reopenCommand(row: HTMLElement): void {
  const chip = row.querySelector<HTMLElement>('.status-command');
  if (chip && isKeptOpen(commandKeyOf(chip))) showOpen(chip, true);
}

function toggleByKey(event: KeyboardEvent): void {
  // Tests the target itself, so keys pressed in the focusable output block do nothing here.
  const isOnChip = event.target instanceof Element && event.target.matches('.status-command');
  if (!isOnChip || (event.key !== 'Enter' && event.key !== ' ')) return;
  // Space would otherwise scroll the page.
  event.preventDefault();
  toggle(event);
}

let installed = false;

/** One listener for every chip, live or drawn from the timeline. */
export function installCommandToggle(): void {
  if (installed) return;
  installed = true;
  document.addEventListener('click', toggle);
  document.addEventListener('keydown', toggleByKey);
}
