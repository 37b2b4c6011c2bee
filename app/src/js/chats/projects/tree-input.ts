/** Clicks, keys and drags on the sidebar's rows: one set of listeners for all of them. */
import type { Hub } from '../../core/hub.ts';
import { closestToTarget } from '../../ui/dom.ts';
import { isComposing } from '../../ui/keys.ts';
import { bindPointerSortable, type SortableHandle } from '../../ui/sortable.ts';
import { moveProject } from './project-list.ts';
import { MENU_GAP_PX, showProjectMenu } from './project-menu.ts';

/**
 * Changes to what the owner of the tree keeps. `extraPages` is the new total, not a step.
 */
export interface TreeActions {
  togglePin: (chatId: string) => void;
  showPages: (projectId: string, extraPages: number) => void;
  onDragEnd: () => void;
}

function folderOf(row: HTMLElement): string {
  return row.closest<HTMLElement>('.project-folder')?.dataset.projectId ?? '';
}

/**
 * Listens on one root element and finds the row from the event's target, so rows can be drawn anew
 * without binding anything. Renames, chats and projects go through the hub; pins and pages go
 * through the actions.
 */
export class TreeInput {
  private delegatedRoot: HTMLElement | null = null;
  private sortable: SortableHandle | null = null;
  private isPaused = false;

  constructor(
    private readonly hub: Hub,
    private readonly actions: TreeActions,
  ) {}

  get isDragging(): boolean {
    return this.sortable?.isDragging ?? false;
  }

  get isMovingFolder(): boolean {
    // Wider than isDragging: it also covers a press that has not become a drag yet and a dropped
    // folder that is still settling.
    return this.sortable !== null && (this.sortable.isPressed || this.sortable.isSettling);
  }

  ensureDelegatedEvents(root: HTMLElement, list: HTMLElement): void {
    // Every render calls this, and a second set of listeners would toggle each folder twice. With
    // the root unchanged, the list of the first call stays the one for dragging.
    if (this.delegatedRoot === root) return;
    this.delegatedRoot = root;
    root.addEventListener('click', (event) => this.handleListClick(event));
    root.addEventListener('dblclick', (event) => this.handleListDblClick(event));
    root.addEventListener('keydown', (event) => this.handleListKeyDown(event));
    root.addEventListener('contextmenu', (event) => this.handleListContextMenu(event));
    // focusout bubbles up to the root, which blur doesn't do.
    root.addEventListener('focusout', (event) => this.onFocusOut(event));
    this.sortable = this.bindFolderDragReorder(list);
  }

  /** A name field that a render moves or removes loses the focus: that doesn't end a rename. */
  pauseDuring(render: () => void): void {
    this.isPaused = true;
    // The flag is reset even if the render throws. Otherwise leaving a name field would no longer
    // finish a rename.
    try {
      render();
    } finally {
      this.isPaused = false;
    }
  }

  private handleListClick(event: MouseEvent): void {
    // A click into a name field places the cursor and must not open the chat or flip the folder
    // around it.
    if (closestToTarget(event, 'input')) return;
    const paging = closestToTarget(event, '.chat-show-more, .chat-show-less');
    const row = closestToTarget(event, '.chat-item');
    const header = closestToTarget(event, '.project-header');
    if (paging) this.onPagingClick(paging);
    else if (row) this.onChatClick(event, row);
    else if (header) this.onHeaderClick(event, header);
  }

  private onPagingClick({ dataset, classList }: HTMLElement): void {
    // On a button that carries 2 extra pages, "Show more" asks for 3 and "Show less" for 1. A
    // missing count is taken as 0.
    const step = classList.contains('chat-show-more') ? 1 : -1;
    this.actions.showPages(dataset.projectId ?? '', Number(dataset.extraPages ?? 0) + step);
  }

  private onChatClick(event: MouseEvent, row: HTMLElement): void {
    // The project comes from the row itself, because a pinned row stands outside the folders.
    const { chatId = '', projectId = '' } = row.dataset;
    if (closestToTarget(event, '.chat-item-pin')) {
      event.preventDefault();
      this.actions.togglePin(chatId);
    } else if (closestToTarget(event, '.chat-item-delete')) {
      const title = row.querySelector('.chat-item-title')?.textContent ?? '';
      this.hub.showDeleteChatModal(chatId, projectId, title.trim());
    } else {
      this.openChat(row);
    }
  }

  private onHeaderClick(event: MouseEvent, header: HTMLElement): void {
    const projectId = folderOf(header);
    const menuButton = closestToTarget(event, '.project-menu-btn');
    if (menuButton) showProjectMenu(this.hub, projectId, menuButton.getBoundingClientRect());
    else if (closestToTarget(event, '.project-add-chat-btn')) this.hub.chatManager.createInProject(projectId);
    else this.toggleProjectFromRow(projectId);
  }

  private openChat(row: HTMLElement): void {
    // During a rename, a click beside the field must not switch to the chat.
    if (row.classList.contains('editing')) return;
    void this.hub.setActiveChat(row.dataset.chatId ?? '', row.dataset.projectId ?? '');
  }

  /** Flips the folder and makes its project the active one, which by itself opens a closed folder. */
  private toggleProjectFromRow(projectId: string): void {
    const { hub } = this;
    const project = hub.projects.find(({ id }) => id === projectId);
    if (!project) return;
    // Both are read before setActive, which can open the folder. A closed, inactive folder is
    // opened by setActive alone, and toggling it too would close it again. An open, inactive one
    // becomes active and closes, and an active one is just flipped.
    const wasOpen = project.expanded;
    const wasActive = hub.activeProjectId === projectId;
    if (!wasActive) hub.projectManager.setActive(projectId);
    if (wasActive || wasOpen) hub.projectManager.toggleExpanded(projectId);
  }

  private handleListKeyDown(event: KeyboardEvent): void {
    // Enter can confirm a word in an input method, which must not end the rename.
    if (isComposing(event)) return;
    // Keys typed into a name field stop here, so a space in a name doesn't open the row.
    if (event.target instanceof HTMLInputElement) {
      this.onNameKey(event, event.target);
      return;
    }
    if (!(event.target instanceof HTMLElement)) return;
    if (event.key === 'F2' && event.target.matches('.chat-item, .project-header')) this.rename(event.target);
    if (event.key !== 'Enter' && event.key !== ' ') return;
    // Enter and Space count on the row itself only: its buttons take the keys on their own.
    if (event.target.matches('.chat-item')) this.openChat(event.target);
    else if (event.target.matches('.project-header')) this.toggleProjectFromRow(folderOf(event.target));
    else return;
    // Keeps Space from scrolling the sidebar. Keys that nothing here has used return earlier and
    // keep their default.
    event.preventDefault();
  }

  private onNameKey(event: KeyboardEvent, field: HTMLInputElement): void {
    if (event.key === 'Enter') {
      this.finishRename(field);
    } else if (event.key === 'Escape') {
      this.cancelRename();
    } else {
      return;
    }
    // Enter and Escape are used up by the rename and don't reach handlers further out; other keys
    // go on to the field.
    event.preventDefault();
    event.stopPropagation();
  }

  private onFocusOut(event: FocusEvent): void {
    if (!this.isPaused && event.target instanceof HTMLInputElement) this.finishRename(event.target);
  }

  private cancelRename(): void {
    // Both ids are cleared before the render, so that it draws no name field and a late focusout
    // finds no rename to finish.
    this.hub.editingChatId = null;
    this.hub.editingProjectId = null;
    this.hub.renderProjectList();
  }

  private finishRename({ dataset, value, defaultValue }: HTMLInputElement): void {
    const { editingChatId, editingProjectId, chatManager, projectManager } = this.hub;
    const { chatId, projectId } = dataset;
    // Ending a rename can remove the field and so send a focusout that leads here once more. By
    // then the ids no longer match and the second call does nothing. The chat id decides first,
    // and only a field without one is taken for a project's.
    const isEdited = chatId ? chatId === editingChatId : projectId === editingProjectId;
    if (!isEdited) return;
    // The name that the field began with may be out of date: a first prompt or the stored list can have come since.
    if (value === defaultValue) this.cancelRename();
    else if (chatId) chatManager.finishEditingName(chatId, value);
    else if (projectId) projectManager.finishEditingName(projectId, value);
  }

  private handleListContextMenu(event: MouseEvent): void {
    const header = closestToTarget(event, '.project-header');
    if (!header || closestToTarget(event, 'input')) return;
    event.preventDefault();
    // The gap is taken off beforehand, so that a menu placed that far below `bottom` begins at the
    // pointer.
    const bottom = event.clientY - MENU_GAP_PX;
    showProjectMenu(this.hub, folderOf(header), { left: event.clientX, bottom });
  }

  private handleListDblClick(event: MouseEvent): void {
    // Both clicks of the double click have already gone through handleListClick by now, so the
    // chat may be open or the folder flipped.
    const title = closestToTarget(event, '.chat-item-title, .project-name');
    if (title) this.rename(title);
  }

  /** Of the row that the element is, or stands in. */
  private rename(element: HTMLElement): void {
    // The chat is looked for first, since a chat's row can itself stand inside a project's folder.
    const chatId = element.closest<HTMLElement>('.chat-item')?.dataset.chatId;
    if (chatId) this.hub.chatManager.startEditingName(chatId);
    else this.hub.projectManager.startEditingName(folderOf(element));
  }

  private bindFolderDragReorder(list: HTMLElement): SortableHandle {
    // Read from the page at each call, because a drop changes the order. Other children are left
    // out, so that the indexes count folders only.
    const folders = () =>
      [...list.children].filter(
        (child): child is HTMLElement => child instanceof HTMLElement && child.matches('.project-folder'),
      );
    return bindPointerSortable(list, {
      items: folders,
      itemFromEvent: (event) => {
        const header = closestToTarget(event, '.project-header');
        // Returning null refuses the drag: on a control of the header, and on all headers while a
        // project is being renamed.
        if (!header || closestToTarget(event, 'button, input, textarea') || this.hub.editingProjectId)
          return null;
        return header.closest<HTMLElement>('.project-folder');
      },
      axis: 'y',
      collision: 'pointerWithin',
      draggingClass: 'is-dragging',
      overClass: 'is-drop-over',
      onDrop: (folder, oldIndex, newIndex) => {
        // The target is the folder that holds the new place before the move. With a, b, c,
        // dragging a from 0 to 2 puts it after c and gives b, c, a; dragging c from 2 to 0 puts it
        // before a and gives c, a, b.
        const target = folders()[newIndex];
        const after = newIndex > oldIndex;
        if (after) target?.after(folder);
        else target?.before(folder);
        const { projects } = this.hub;
        // `after` is meant as seen on screen, where the projects stand in the reverse of their
        // stored order.
        const moved = moveProject(
          projects,
          folder.dataset.projectId ?? '',
          target?.dataset.projectId ?? '',
          after,
        );
        // Without a moved list the projects stay as they are and nothing is saved.
        if (!moved) return;
        this.hub.projects = moved;
        this.hub.saveProjects();
      },
      onDragEnd: this.actions.onDragEnd,
    });
  }
}
