/** One project in the sidebar: its header row and, below it, its chats. */
import { el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { placeChildren } from '../../ui/keyed-elements.ts';

/** The transition's time and a little more: a closing folder keeps its rows until it is shut. */
const CLOSING_MS = 240;

/**
 * What the header is drawn from. It is compared as JSON, so a field added here takes part in the
 * comparison by itself.
 */
export interface ProjectHeaderView {
  projectId: string;
  name: string;
  isEdited: boolean;
}

/**
 * The element is made once; header and rows are exchanged inside it, so the open state, which is
 * its class "expanded", survives a render.
 */
export class ProjectFolder {
  readonly element: HTMLElement;
  private readonly list = el('div', { class: 'project-chats-list' });
  private header: HTMLElement = el('div');
  /**
   * What the header on show was drawn from. Empty at first, which matches no view, so the first
   * call draws it.
   */
  private headerShows = '';
  private rows: readonly HTMLElement[] = [];
  /**
   * Set only while the folder is closing; undefined means that rows may be placed at once.
   */
  private closingTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(projectId: string) {
    this.element = el(
      'section',
      { class: 'project-folder', dataset: { projectId } },
      this.header,
      el('div', { class: 'project-chats' }, el('div', { class: 'project-chats-inner' }, this.list)),
    );
  }

  showHeader(view: ProjectHeaderView, state: { isActive: boolean; isOpen: boolean }): void {
    // What is typed into the name field outlives every render.
    const shows = view.isEdited ? 'name field' : JSON.stringify(view);
    // During an edit this is one fixed text, so even a changed name doesn't redraw the header.
    // When the edit ends it is JSON again, which differs and brings the label back.
    if (shows !== this.headerShows) {
      const header = renderProjectHeader(view);
      this.header.replaceWith(header);
      this.header = header;
      this.headerShows = shows;
    }
    // Kept out of the comparison: a change of state touches the header in place, without a new
    // element.
    this.header.classList.toggle('active', state.isActive);
    this.header.setAttribute('aria-expanded', String(state.isOpen));
  }

  showChats(rows: readonly HTMLElement[], isOpen: boolean): void {
    const { classList } = this.element;
    const wasOpen = classList.contains('expanded');
    classList.toggle('expanded', isOpen);
    this.rows = rows;
    // With 5 rows on show and an empty list given on closing, the 5 stay for 240 ms. Rows that
    // come in during that time are only stored, and the timer places the latest ones. Opening
    // again cancels the timer through placeRows.
    if (wasOpen && !isOpen) {
      this.closingTimer = setTimeout(() => this.placeRows(), CLOSING_MS);
    } else if (isOpen || this.closingTimer === undefined) {
      this.placeRows();
    }
  }

  private placeRows(): void {
    clearTimeout(this.closingTimer);
    this.closingTimer = undefined;
    placeChildren(this.list, this.rows);
  }
}

function renderProjectHeader({ projectId, name, isEdited }: ProjectHeaderView): HTMLElement {
  const title = isEdited
    ? el('input', {
        class: 'name-input project-name-input',
        type: 'text',
        dir: 'auto',
        attrs: { 'aria-label': 'Project name', value: name },
        dataset: { projectId },
      })
    : el('span', { class: 'project-name', dir: 'auto' }, name);
  return el(
    'div',
    {
      class: 'side-row project-header',
      tabIndex: 0,
      // Its content would name its buttons too.
      attrs: { role: 'button', 'aria-label': name, 'aria-keyshortcuts': 'F2' },
    },
    icon('folder', { class: 'project-closed-icon' }),
    icon('folder-open', { class: 'project-open-icon' }),
    title,
    drawActions(projectId, name),
  );
}

function drawActions(projectId: string, name: string): HTMLElement {
  return el(
    'span',
    { class: 'row-actions' },
    el(
      'button',
      {
        class: 'row-btn project-add-chat-btn',
        type: 'button',
        title: 'New chat',
        attrs: { 'aria-label': `Create new chat in ${name}` },
      },
      icon('plus', { size: 14 }),
    ),
    el(
      'button',
      {
        class: 'row-btn project-menu-btn',
        type: 'button',
        title: 'Project options',
        attrs: { 'aria-label': 'Project options', 'aria-haspopup': 'menu' },
        dataset: { isDefault: projectId === 'default' },
      },
      icon('ellipsis', { size: 14 }),
    ),
  );
}

export interface PagingView {
  projectId: string;
  extraPages: number;
  hasMore: boolean;
}

/**
 * Both buttons carry the number of extra pages on show. With 12 chats in pages of 5, two extra
 * pages show them all, and "Show less" then stands alone.
 */
export function drawPaging({ projectId, extraPages, hasMore }: PagingView): HTMLElement {
  const dataset = { projectId, extraPages };
  return el(
    'div',
    { class: 'chat-paging' },
    hasMore && el('button', { class: 'chat-show-more', type: 'button', dataset }, 'Show more'),
    extraPages > 0 &&
      el(
        'button',
        { class: `chat-show-less${hasMore ? '' : ' is-alone'}`, type: 'button', dataset },
        'Show less',
      ),
  );
}
