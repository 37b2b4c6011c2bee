/** The menu of a project: a click on its "…" button or a right click on its header. */
import type { Hub } from '../../core/hub.ts';
import type { Project } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { isComposing } from '../../ui/keys.ts';

/** Between the menu and its anchor, and the edges of the window. */
export const MENU_GAP_PX = 4;

interface MenuEntry {
  /**
   * Marks the button in its dataset; the click itself goes through run.
   */
  action: string;
  label: string;
  icon: IconName;
  run: () => void;
  /** Shown at the right when the setting has a value. */
  badge?: string;
  danger?: boolean;
  afterSeparator?: boolean;
}

/**
 * Built from the project as it is at this moment. The built-in project gets no folder and no
 * delete entry, so without a key or prompt of its own it has three entries.
 */
function entriesOf(hub: Hub, project: Project): MenuEntry[] {
  const { projectManager } = hub;
  const { id, name, workingDir, hasOwnKey, customPrompt } = project;
  const isBuiltIn = id === 'default';
  const entries: (MenuEntry | false)[] = [
    {
      action: 'rename',
      label: 'Rename',
      icon: 'pencil',
      run: () => projectManager.startEditingName(id),
    },
    !isBuiltIn && {
      action: 'configure-dir',
      label: 'Configure Directory...',
      icon: 'folder',
      badge: workingDir ? 'Set' : '',
      afterSeparator: true,
      run: () => projectManager.showConfigureDirModal(id),
    },
    {
      action: 'set-api-key',
      label: 'Set Folder API Key...',
      icon: 'key-round',
      badge: hasOwnKey ? 'Custom' : '',
      afterSeparator: true,
      run: () => projectManager.showFolderApiKeyModal(id),
    },
    Boolean(hasOwnKey) && {
      action: 'use-studio-key',
      label: 'Use Studio Key',
      icon: 'rotate-ccw',
      run: () => projectManager.clearApiKey(id),
    },
    {
      action: 'set-custom-prompt',
      label: 'Set System Prompt...',
      icon: 'file-text',
      badge: customPrompt ? 'Custom' : '',
      afterSeparator: true,
      run: () => projectManager.showCustomPromptModal(id),
    },
    Boolean(customPrompt) && {
      action: 'clear-custom-prompt',
      label: 'Clear System Prompt',
      icon: 'eraser',
      run: () => projectManager.clearCustomPrompt(id),
    },
    !isBuiltIn && {
      action: 'delete',
      label: 'Delete',
      icon: 'trash-2',
      danger: true,
      afterSeparator: true,
      run: () => hub.showDeleteProjectModal(id, name),
    },
  ];
  return entries.filter((entry) => entry !== false);
}

function drawEntry({ action, label, icon: name, run, badge, danger }: MenuEntry): HTMLElement {
  return el(
    'button',
    {
      class: `menu-item${danger ? ' menu-item-danger' : ''}${badge ? ' menu-item-has-value' : ''}`,
      type: 'button',
      attrs: { role: 'menuitem' },
      dataset: { action },
      on: {
        click: () => {
          // The menu is gone and the focus back with the opener before run starts, so a field or
          // dialog that run focuses keeps it.
          closeProjectMenu();
          run();
        },
      },
    },
    icon(name),
    label,
    badge && el('span', { class: 'menu-item-badge' }, badge),
  );
}

/**
 * Closes the menu on show; null when there is none. One variable for the whole module keeps it to
 * one menu at a time.
 */
let close: (() => void) | null = null;

function closeProjectMenu(): void {
  close?.();
}

/** Shows the menu below the anchor. One that is open already gives way. */
export function showProjectMenu(
  hub: Hub,
  projectId: string,
  anchor: Pick<DOMRectReadOnly, 'left' | 'bottom'>,
): void {
  closeProjectMenu();
  const project = hub.projects.find(({ id }) => id === projectId);
  if (!project) return;
  // Read after the old menu has closed and given the focus back; earlier it could be a button of
  // that menu, which is then gone.
  const opener = document.activeElement;
  const menu = el(
    'div',
    {
      class: 'popover menu project-context-menu',
      attrs: { role: 'menu', 'aria-label': `Options of ${project.name}` },
      on: { keydown: onMenuKey, focusout: closeWhenLeft },
    },
    entriesOf(hub, project).flatMap((entry) => [
      entry.afterSeparator && el('div', { class: 'menu-sep' }),
      drawEntry(entry),
    ]),
  );
  document.body.append(menu);
  // Measured once it is in the page, since a detached element has no size.
  const { width, height } = menu.getBoundingClientRect();
  // In a window 1000 wide, a menu of 200 anchored at 900 moves to 796. In a window too small for
  // the menu the outer max wins, so its start stays in view.
  menu.style.left = `${Math.max(MENU_GAP_PX, Math.min(anchor.left, innerWidth - width - MENU_GAP_PX))}px`;
  menu.style.top = `${Math.max(MENU_GAP_PX, Math.min(anchor.bottom + MENU_GAP_PX, innerHeight - height - MENU_GAP_PX))}px`;
  menu.querySelector('button')?.focus();

  const outside = new AbortController();
  close = () => {
    // Cleared first, so a call that comes in during the teardown finds nothing to close.
    close = null;
    outside.abort();
    // Asked before the removal, which takes the focus from the menu. A focus that has already gone
    // elsewhere is left there.
    const hadFocus = menu.contains(document.activeElement);
    menu.remove();
    if (hadFocus && opener instanceof HTMLElement) opener.focus();
  };
  const { signal } = outside;
  // On the next turn: the click that opened the menu must not close it.
  setTimeout(() => {
    // A menu closed within the same turn must not leave a listener behind.
    if (signal.aborted) return;
    document.addEventListener(
      'click',
      ({ target }) => {
        if (!(target instanceof Node && menu.contains(target))) closeProjectMenu();
      },
      { signal, capture: true },
    );
  });
}

/** A shortcut may have opened a chat, which takes the keyboard. A window that is left keeps its menu. */
function closeWhenLeft({ currentTarget, relatedTarget }: FocusEvent & { currentTarget: HTMLElement }): void {
  if (relatedTarget instanceof Node && !currentTarget.contains(relatedTarget)) closeProjectMenu();
}

function onMenuKey(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  if (isComposing(event)) return;
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  // Tab closes the menu as Escape does; its default move is cancelled, so the focus goes back to
  // the opener and no further.
  if (event.key !== 'Escape' && event.key !== 'Tab' && !step) return;
  event.preventDefault();
  event.stopPropagation();
  if (!step) {
    closeProjectMenu();
    return;
  }
  const items: (Element | null)[] = [...event.currentTarget.querySelectorAll('button')];
  const index = items.indexOf(document.activeElement);
  // Wraps at both ends. With 5 entries, down from the last gives 5 % 5 = 0, the first; up from the
  // first gives -1, which at() reads as the last.
  const next = items.at((index + step) % items.length);
  if (next instanceof HTMLElement) next.focus();
}
