/*
 * Draws the sidebar from the hub's store and keeps its elements from one render to the next. A
 * render first describes the rows as plain views under keys, and KeyedElements then turns these
 * into elements, one set for each list. Pins, extra pages, folders and row sets live here between
 * renders. TreeInput handles the events on the rows and calls back to change pins or pages, after
 * which the list is drawn again. A render during a drag is put off until the drag ends.
 */
import type { Hub } from '../../core/hub.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';
import type { Chat, Project } from '../../core/records.ts';
import { el, findById } from '../../ui/dom.ts';
import { KeyedElements, placeChildren } from '../../ui/keyed-elements.ts';
import { type ChatRowView, renderItem, viewChatRow } from './chat-row.ts';
import { PinnedChats } from './pinned-chats.ts';
import { drawPaging, type PagingView, ProjectFolder } from './project-folder.ts';
import { getSortedChats, pageChats } from './project-list.ts';
import { captureFocus } from './row-focus.ts';
import { TreeInput } from './tree-input.ts';

type RowView = ChatRowView | PagingView;
/**
 * Chat keys begin with `chat:`, so no chat id can clash with the key `paging` in the same list.
 */
type KeyedView = readonly [key: string, view: RowView];

/** The sidebar's pinned chats and, below them, the folders of projects and chats. */
export class ProjectUI {
  private readonly pins = new PinnedChats();
  /** Pages that "Show more" has added, by project. */
  private readonly extraPages = new Map<string, number>();
  private readonly folders = new Map<string, ProjectFolder>();
  /**
   * Keyed by project id, with the empty string for the pinned rows.
   */
  private readonly rows = new Map<string, KeyedElements<RowView>>();
  private readonly input: TreeInput;
  private renderPending = false;
  /**
   * The name field as the last render left it, by which the next one tells a new field from one in
   * use.
   */
  private nameField: HTMLInputElement | null = null;

  constructor(private readonly hub: Hub) {
    this.input = new TreeInput(hub, {
      togglePin: (chatId) => {
        this.pins.togglePinned(chatId);
        this.renderList();
      },
      showPages: (projectId, extraPages) => {
        this.extraPages.set(projectId, extraPages);
        this.renderList();
      },
      onDragEnd: () => {
        // renderList asks about the drag again, so the held render goes through only if the drag
        // already counts as over here.
        if (this.renderPending) this.renderList();
      },
    });
  }

  get isMovingFolder(): boolean {
    return this.input.isMovingFolder;
  }

  renderList(): void {
    const list = findById('chat-list');
    if (!list) return;
    // Drawing would put the folders back into stored order in the middle of a drag. The assignment
    // also clears the flag once a render goes through.
    this.renderPending = this.input.isDragging;
    if (this.renderPending) return;

    const root = findById('sidebar-scroll') ?? list;
    this.input.ensureDelegatedEvents(root, list);
    // The focus is noted before the rows change and given back after. Both happen within the
    // pause, so that a name field losing the focus on the way doesn't finish its rename.
    this.input.pauseDuring(() => {
      const restoreFocus = captureFocus(root);
      this.draw(list);
      restoreFocus();
    });
    this.focusNewNameField(root);
  }

  private draw(list: HTMLElement): void {
    const projects = this.hub.store.get('projects');
    // Until the tree is known, a pinned chat that is absent from the projects may still turn up,
    // and pruning would lose its pin.
    if (this.hub.projectManager.treeIsKnown) this.pins.prunePinned(projects);
    this.renderPinned(projects.toReversed());
    // The last project in the store stands on top: [a, b] is shown as b, a. toReversed copies, so
    // the store's own list keeps its order.
    const folders = projects.toReversed().map((project) => this.drawFolder(project));
    placeChildren(list, folders);
    const existing = new Set(projects.map(({ id }) => id));
    // The loop goes over the folders' ids, so the pinned rows' set under the empty string is never
    // dropped.
    for (const id of this.folders.keys()) if (!existing.has(id)) this.forgetFolder(id);
    this.markActiveChat();
  }

  private renderPinned(projects: readonly Project[]): void {
    const section = findById('sidebar-pinned');
    if (!section) return;
    // A pin whose chat isn't found gives no row, but stays among the pins. The rows follow the
    // order of the pinned ids.
    const views = this.pins.pinnedIds.flatMap((chatId): KeyedView[] => {
      const project = findProjectByChatId(projects, chatId);
      const chat = project?.chats.find(({ id }) => id === chatId);
      return project && chat ? [this.viewChat(chat, project, true)] : [];
    });
    section.classList.toggle('hidden', views.length === 0);
    let list = section.querySelector<HTMLElement>('.sidebar-pinned-list');
    if (!list) {
      list = el('div', { class: 'sidebar-pinned-list' });
      section.replaceChildren(
        el('div', { class: 'sidebar-pinned-header sidebar-section-label' }, el('span', {}, 'Pinned')),
        list,
      );
    }
    placeChildren(list, this.elementsFor('', views));
  }

  private drawFolder(project: Project): HTMLElement {
    const folder = this.folders.get(project.id) ?? new ProjectFolder(project.id);
    this.folders.set(project.id, folder);
    folder.showHeader(
      { projectId: project.id, name: project.name, isEdited: this.hub.editingProjectId === project.id },
      { isActive: this.hub.activeProjectId === project.id, isOpen: project.expanded },
    );
    const rows = this.elementsFor(project.id, this.renderProjectChats(project));
    folder.showChats(rows, project.expanded);
    return folder.element;
  }

  private forgetFolder(projectId: string): void {
    this.folders.delete(projectId);
    this.rows.delete(projectId);
    this.extraPages.delete(projectId);
  }

  /** A closed folder holds the active chat's row alone, so that there is a row to find it by. */
  private renderProjectChats(project: Project): KeyedView[] {
    const activeId = this.hub.store.get('activeChatId');
    // A pinned chat has its row in the pinned section alone, even when it is the active one and
    // its folder is closed.
    const chats = project.chats.filter(({ id }) => !this.pins.isPinned(id));
    if (!project.expanded) {
      // Closing a folder forgets its extra pages, so it opens again with none added.
      this.extraPages.delete(project.id);
      return chats.filter(({ id }) => id === activeId).map((chat) => this.viewChat(chat, project));
    }
    const page = pageChats(getSortedChats(chats), this.extraPages.get(project.id) ?? 0, [
      activeId,
      this.hub.editingChatId,
    ]);
    const rows = page.chats.map((chat) => this.viewChat(chat, project));
    const { extraPages, hasMore } = page;
    // The paging row is also needed when no more chats follow, as long as there are extra pages to
    // take back.
    if (hasMore || extraPages > 0) rows.push(['paging', { projectId: project.id, extraPages, hasMore }]);
    return rows;
  }

  private viewChat(chat: Chat, project: Project, isPinned = false): KeyedView {
    return [
      `chat:${chat.id}`,
      viewChatRow(chat, project.id, {
        isProcessing: this.hub.isChatProcessing(chat.id),
        isPinned,
        projectLabel: isPinned ? project.name : '',
        isEdited: this.hub.editingChatId === chat.id,
      }),
    ];
  }

  private elementsFor(listId: string, views: readonly KeyedView[]): HTMLElement[] {
    // Each list has its own set, so a chat that is pinned or unpinned gets an element of the other
    // list and the two never compete for one.
    const elements = this.rows.get(listId) ?? new KeyedElements((view: RowView) => this.drawRow(view));
    this.rows.set(listId, elements);
    return elements.elementsFor(views);
  }

  private drawRow(view: RowView): HTMLElement {
    if ('hasMore' in view) return drawPaging(view);
    // A chat row that is drawn anew during its rename is handed the field already in use. A
    // project's name field has no chat id and so matches no row.
    return renderItem(view, this.nameField?.dataset.chatId === view.chatId ? this.nameField : null);
  }

  /** Marks the rows in place: one that is drawn anew between two clicks gets no double click. */
  private markActiveChat(): void {
    const activeId = this.hub.store.get('activeChatId');
    for (const row of document.querySelectorAll<HTMLElement>('.chat-item')) {
      const isActive = row.dataset.chatId === activeId;
      row.classList.toggle('active', isActive);
      row.ariaCurrent = isActive ? 'true' : null;
    }
  }

  private focusNewNameField(root: HTMLElement): void {
    const field = root.querySelector<HTMLInputElement>('.name-input');
    // Only a field that wasn't there at the last render is focused and selected. Doing it each
    // time would select what the user is typing, and the next key would overwrite it.
    if (field && field !== this.nameField) {
      field.focus();
      field.select();
    }
    this.nameField = field;
  }
}
