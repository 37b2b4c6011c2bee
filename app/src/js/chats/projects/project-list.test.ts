/*
 * Checks the order of chats, the paging of an open folder and the moving of folders, on plain data
 * without drawing anything.
 */
import { expect, test } from 'vitest';
import type { Chat, Project } from '../../core/records.ts';
import { createTestChat } from '../../testing/test-hub.ts';
import { getSortedChats, moveProject, pageChats } from './project-list.ts';

/**
 * c0 is the newest and c11 the oldest, so the list already has the order that pageChats expects.
 */
const chats: Chat[] = Array.from({ length: 12 }, (_, index) =>
  createTestChat({ id: `c${index}`, updatedAt: 100 - index }),
);

test('chats stand newest first; those without a time of change count from their creation', () => {
  const sorted = getSortedChats([
    createTestChat({ id: 'old', updatedAt: 5 }),
    createTestChat({ id: 'created', updatedAt: 0, createdAt: 7 }),
    createTestChat({ id: 'new', updatedAt: 9 }),
  ]);
  expect(sorted.map(({ id }) => id)).toEqual(['new', 'created', 'old']);
});

test.each([
  // chats, pages asked for, active chat: rows, extra pages, more
  [12, 0, null, 5, 0, true],
  [12, 1, null, 10, 1, true],
  [12, 2, null, 12, 2, false],
  [12, 9, null, 12, 2, false],
  [12, 0, 'c7', 6, 0, true],
  [6, 0, 'c5', 6, 0, false],
  [5, 0, null, 5, 0, false],
])('%i chats, %i more pages, %s active: %i rows', (count, pages, activeId, rows, extraPages, hasMore) => {
  // Twelve chats leave 7 beyond the first 5, so there are at most 2 extra pages: asking for 9
  // gives 2. With c7 active, 5 rows and c7 make 6.
  const page = pageChats(chats.slice(0, count), pages, [activeId]);
  expect(page).toMatchObject({ extraPages, hasMore });
  expect(page.chats).toHaveLength(rows);
  if (activeId) expect(page.chats.at(-1)?.id).toBe(activeId);
});

test('the open chat and the one being renamed are both listed past the limit', () => {
  // Asked for as c9, c5, they come out in the list's own order.
  const listed = pageChats(chats, 0, ['c9', 'c5']).chats.map(({ id }) => id);
  expect(listed.slice(5)).toEqual(['c5', 'c9']);
});

test('a folder lands where it is dropped in the sidebar, which lists the projects in reverse', () => {
  const projects = ['default', 'a', 'b', 'c'].map((id) => ({ id }) as Project);
  const shown = (moved: Project[] | null) => moved?.toReversed().map(({ id }) => id);
  // The sidebar shows c, b, a, default; c dropped after b gives b, c, a, default.
  expect(shown(moveProject(projects, 'c', 'b', true))).toEqual(['b', 'c', 'a', 'default']);
  expect(shown(moveProject(projects, 'default', 'c', false))).toEqual(['default', 'c', 'b', 'a']);
  expect(moveProject(projects, 'a', 'a', true)).toBeNull();
});
