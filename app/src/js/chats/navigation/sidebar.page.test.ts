import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestChat, createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { byId, el } from '../../ui/dom.ts';
import { Sidebar } from './sidebar.ts';

let hub: TestHub;

beforeEach(() => {
  localStorage.clear();
  hub = createTestHub();
  document.body.append(
    el('aside', { id: 'sidebar' }),
    el('button', { id: 'btn-expand-sidebar', class: 'hidden' }),
    el('div', { id: 'chat-view' }, el('div', { id: 'chat-main-column' })),
  );
});

afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

/** Gives the step from a narrow window to a wide one, and back. */
function beginNarrow() {
  const query = Object.assign(new EventTarget(), { matches: true }) as MediaQueryList;
  vi.spyOn(window, 'matchMedia').mockReturnValue(query);
  return (matches: boolean) => {
    Object.assign(query, { matches });
    query.dispatchEvent(new Event('change'));
  };
}

test('a narrow window collapses the sidebar until the user has chosen', () => {
  const resize = beginNarrow();
  const sidebar = new Sidebar(hub);
  sidebar.bindSidebarAutoCollapse();
  expect(hub.sidebarCollapsed).toBe(true);
  resize(false);
  expect(hub.sidebarCollapsed).toBe(false);
  sidebar.toggleSidebar();
  sidebar.toggleSidebar();
  resize(true);
  expect(byId('sidebar').className).toBe('');
  new Sidebar(hub).bindSidebarAutoCollapse();
  expect(hub.sidebarCollapsed).toBe(false);
});

test('the sidebar is open for the settings, and then as the window or the user has wanted it meanwhile', () => {
  const resize = beginNarrow();
  const sidebar = new Sidebar(hub);
  sidebar.bindSidebarAutoCollapse();
  const collapsedInAndAfterSettings = (act: () => void) => {
    sidebar.holdSections(true);
    act();
    const inSettings = hub.sidebarCollapsed;
    sidebar.holdSections(false);
    return [inSettings, hub.sidebarCollapsed];
  };
  expect(collapsedInAndAfterSettings(() => {})).toEqual([false, true]);
  expect(collapsedInAndAfterSettings(() => resize(false))).toEqual([false, false]);
  expect(collapsedInAndAfterSettings(() => resize(true))).toEqual([false, true]);
  expect(collapsedInAndAfterSettings(() => sidebar.toggleSidebar())).toEqual([true, true]);
  const toggleTwice = () => {
    sidebar.toggleSidebar();
    sidebar.toggleSidebar();
  };
  expect(collapsedInAndAfterSettings(toggleTwice)).toEqual([false, false]);
});

test('the chat keeps as much room free as the composer takes', async () => {
  new Sidebar(hub).setupChatFloatingComposerClearanceSync();
  for (const [height, clearance] of [
    ['40px', '96px'],
    ['130.2px', '131px'],
  ] as const) {
    byId('chat-main-column').style.height = height;
    const read = () => byId('chat-view').style.getPropertyValue('--chat-floating-composer-clearance');
    await expect.poll(read).toBe(clearance);
  }
});

test.each([
  ['a2', 1, 'b1'],
  ['b1', -1, 'a2'],
  ['b1', 1, null],
  [null, 1, 'a1'],
  [null, -1, 'b1'],
] as const)('beside %s in direction %i lies %s', (active, direction, expected) => {
  const project = (id: string, ...chats: string[]) => ({
    id,
    name: id,
    chats: chats.map((chatId) => createTestChat({ id: chatId })),
    expanded: false,
    createdAt: 0,
    workingDir: null,
  });
  // The sidebar lists the newest project first.
  hub.projects = [project('b', 'b1'), project('a', 'a1', 'a2')];
  hub.getSortedChats = (chats) => chats;
  hub.activeChat = hub.store.getChatById(active);
  const open = vi.fn(async () => {});
  hub.setActiveChat = open;
  new Sidebar(hub).navigateChat(direction);
  expect(open.mock.calls).toEqual(expected ? [[expected, expected[0]]] : []);
});
