import type { SidebarApi } from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import { getRaw, KEYS, set } from '../../core/storage.ts';
import { keepChatAtEnd } from '../../ui/chat-scroll.ts';
import { byId, findById, setShown } from '../../ui/dom.ts';
import { prefersReducedMotion } from '../../ui/reduced-motion.ts';

const NARROW_WINDOW = '(max-width: 700px)';
const MIN_COMPOSER_CLEARANCE_PX = 96;
const CLEARANCE = '--chat-floating-composer-clearance';

/**
 * The entry beside the active one, or undefined at the end of the list. Without an active entry the walk begins at the
 * end that it comes from.
 */
function neighbour<Entry>(
  entries: readonly Entry[],
  isActive: (entry: Entry) => boolean,
  direction: -1 | 1,
): Entry | undefined {
  const active = entries.findIndex(isActive);
  if (active < 0) return direction === 1 ? entries[0] : entries.at(-1);
  return entries[active + direction];
}

/** Scrolls the sidebar as little as needed. */
export function showChatRow(chatId: string): void {
  const behavior = prefersReducedMotion() ? 'instant' : 'smooth';
  document
    .querySelector(`.chat-item[data-chat-id="${CSS.escape(chatId)}"]`)
    ?.scrollIntoView({ behavior, block: 'nearest' });
}

/** The frame around the project tree: collapsed or not, the chat above and below, room for the composer. */
export class Sidebar implements SidebarApi {
  private readonly narrowWindow = matchMedia(NARROW_WINDOW);
  private hasUserSidebarPreference: boolean;
  private holdsSections = false;
  private chatFloatingClearanceObserver: ResizeObserver | null = null;

  constructor(private readonly hub: Hub) {
    this.hasUserSidebarPreference = getRaw(KEYS.sidebarCollapsed) !== null;
    hub.sidebarCollapsed = this.isWantedCollapsed();
  }

  private isWantedCollapsed(): boolean {
    const stored = getRaw(KEYS.sidebarCollapsed);
    return stored === null ? this.shouldAutoCollapseSidebar() : stored === 'true';
  }

  applySidebarState(): void {
    const { sidebarCollapsed } = this.hub;
    byId('sidebar').classList.toggle('collapsed', sidebarCollapsed);
    document.body.classList.toggle('is-sidebar-collapsed', sidebarCollapsed);
    setShown('btn-expand-sidebar', sidebarCollapsed);
  }

  toggleSidebar(): void {
    this.hasUserSidebarPreference = true;
    this.hub.sidebarCollapsed = !this.hub.sidebarCollapsed;
    set(KEYS.sidebarCollapsed, this.hub.sidebarCollapsed);
    const hadFocus = document.activeElement?.matches('#btn-collapse-sidebar, #btn-expand-sidebar');
    this.applySidebarState();
    // One button takes the place of the other, and the keyboard goes with it.
    if (hadFocus) byId(this.hub.sidebarCollapsed ? 'btn-expand-sidebar' : 'btn-collapse-sidebar').focus();
  }

  shouldAutoCollapseSidebar(): boolean {
    return this.narrowWindow.matches;
  }

  /** Follows the window's width until the user has chosen. */
  bindSidebarAutoCollapse(): void {
    if (this.hasUserSidebarPreference) return;
    const follow = () => {
      if (!this.hasUserSidebarPreference) this.settle();
    };
    this.narrowWindow.addEventListener('change', follow);
    follow();
  }

  /** Open settings have the list of their sections in the sidebar's place, which opens for it. */
  holdSections(isOpen: boolean): void {
    this.holdsSections = isOpen;
    this.settle();
  }

  private settle(): void {
    const collapsed = !this.holdsSections && this.isWantedCollapsed();
    if (collapsed === this.hub.sidebarCollapsed) return;
    this.hub.sidebarCollapsed = collapsed;
    this.applySidebarState();
  }

  /** The composer floats over the end of the chat, which keeps as much room free. */
  setupChatFloatingComposerClearanceSync(): void {
    const column = findById('chat-main-column');
    if (!column) return;
    this.chatFloatingClearanceObserver?.disconnect();
    // It tells of a new height before the next picture, which then shows composer and chat in their new places.
    this.chatFloatingClearanceObserver = new ResizeObserver(() => this.updateChatFloatingComposerClearance());
    this.chatFloatingClearanceObserver.observe(column);
  }

  private updateChatFloatingComposerClearance(): void {
    const height = findById('chat-main-column')?.getBoundingClientRect().height;
    const style = findById('chat-view')?.style;
    if (height === undefined || !style) return;
    const clearance = `${Math.max(MIN_COMPOSER_CLEARANCE_PX, Math.ceil(height))}px`;
    if (clearance === style.getPropertyValue(CLEARANCE)) return;
    keepChatAtEnd(() => style.setProperty(CLEARANCE, clearance));
  }

  /** Opens the chat above or below the active one, closed folders and hidden pages included. */
  async navigateChat(direction: -1 | 1): Promise<void> {
    const { hub } = this;
    // The tree lists the newest project first.
    const entries = hub.projects
      .toReversed()
      .flatMap((project) => hub.getSortedChats(project.chats).map((chat) => ({ chat, project })));
    const target = neighbour(entries, ({ chat }) => chat.id === hub.activeChat?.id, direction);
    if (!target) return;
    // In a closed folder the chat has a row only once it is open.
    await hub.setActiveChat(target.chat.id, target.project.id);
    showChatRow(target.chat.id);
  }
}
