/*
 * Checks that ChatMap ties an entry to its chat's lifetime in the store: removing the chat drops
 * the entry and hands its value to the release callback, while a chat merely absent from the tree
 * can still have one.
 */
import { expect, test, vi } from 'vitest';
import { createTestChat, createTestHub } from '../testing/test-hub.ts';
import { ChatMap } from './chat-map.ts';

function setUp() {
  const hub = createTestHub({ chats: [createTestChat({ id: 'a' }), createTestChat({ id: 'b' })] });
  const release = vi.fn();
  return { store: hub.store, release, map: new ChatMap<number>(hub, release).set('a', 1).set('b', 2) };
}

test('an entry goes with its chat, is released once, and a late write is not kept', () => {
  const { store, release, map } = setUp();
  // Zero is falsy, yet release must still get it, since drop compares with undefined. Overwriting
  // 1 releases nothing, so the only call is for 0.
  map.set('a', 0);
  store.removeChat('a');
  map.set('a', 3);
  expect([...map]).toEqual([['b', 2]]);
  expect(release.mock.calls).toEqual([[0, 'a']]);
});

test('a chat that the tree lacks for now is not gone', () => {
  const { store, map } = setUp();
  store.setProjects([]);
  map.set('unread', 3);
  expect([...map.keys()]).toEqual(['a', 'b', 'unread']);
});

test('a chat that comes back lives anew', () => {
  const { store, map } = setUp();
  store.removeChat('a');
  store.addChat('default', createTestChat({ id: 'a' }));
  expect(map.set('a', 3).get('a')).toBe(3);
  store.removeChat('a');
  expect(map.has('a')).toBe(false);
});
