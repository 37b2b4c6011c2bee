/*
 * Drives a fresh store through its public methods and checks both the resulting state and the
 * order of its announcements. Before each test the tree is set first and the catch-all subscriber
 * added after it, so `heard` starts empty and then collects the key of every later change. Tests
 * that need setup steps of their own empty `heard` again before the step they measure. Records
 * carry little more than ids, because the store compares nothing else in them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Chat, Project } from './records.ts';
import { StateStore } from './state-store.ts';

// The store looks at nothing but ids here.
const chat = (id: string) => ({ id }) as Chat;
const project = (id: string, ...chatIds: string[]) => ({ id, chats: chatIds.map(chat) }) as Project;
const ids = (chats: readonly Chat[] | undefined) => chats?.map(({ id }) => id);

let store: StateStore;
let heard: string[];

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  store = new StateStore();
  store.setProjects([project('p', 'a', 'b'), project('q', 'c')]);
  // The subscriber looks the variable up at each call, so a test may assign a new array without
  // subscribing again.
  heard = [];
  store.subscribeAll((_value, _oldValue, key) => heard.push(key));
});

test('a subscriber hears of a new value once, with the old one and the key', () => {
  const listener = vi.fn();
  store.subscribe('activeChatId', listener);
  expect(store.setActiveChat('a')).toBe(true);
  expect(store.setActiveChat('a')).toBe(true);
  expect(listener.mock.calls).toEqual([['a', null, 'activeChatId']]);
  expect(store.setActiveChat('unknown')).toBe(false);
  expect(store.getActiveChat()?.id).toBe('a');
  store.setActiveChat('');
  expect(store.get('activeChatId')).toBeNull();
});

test('an equal but new record is a change', () => {
  // The same object is ignored; the spread on the next line has equal fields but a new identity,
  // so one announcement results.
  store.set('credits', store.get('credits'));
  store.set('credits', { ...store.get('credits') });
  expect(heard).toEqual(['credits']);
});

test('a batch assigns everything before it tells anyone, and skips what stays', () => {
  store.subscribe('playtestActive', () => heard.push(`chat ${store.get('activePlaytestChatId')}`));
  store.setPlaytestActive(true, null, 'a');
  // Subscribers of a key run before the catch-all one, hence "chat a" first. The panel id was null
  // already and isn't announced.
  expect(heard).toEqual(['chat a', 'playtestActive', 'activePlaytestChatId']);
});

test('subscribers may come, go and fail while a change is announced', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  store.subscribe('activeProjectId', () => {
    stopLater();
    store.subscribe('activeProjectId', () => heard.push('added'));
    throw new Error('broken');
  });
  // The callback above may name `stopLater` before this line because it first runs at the `set`
  // below.
  const stopLater = store.subscribe('activeProjectId', () => heard.push('stopped'));
  store.set('activeProjectId', 'p');
  expect(heard).toEqual(['added', 'activeProjectId']);
  expect(error).toHaveBeenCalledWith('[STATE] Listener error:', new Error('broken'));
});

test('stopping twice leaves a later subscription alone', () => {
  const listener = vi.fn();
  const stop = store.subscribe('activeProjectId', listener);
  stop();
  store.subscribe('activeProjectId', listener);
  // Both subscriptions share one function in one Set, so a second delete here would silence the
  // later one.
  stop();
  store.set('activeProjectId', 'p');
  expect(listener).toHaveBeenCalledOnce();
});

test('a new chat comes first, and only once', () => {
  const projects = store.get('projects');
  const listener = vi.fn();
  store.subscribe('projects', listener);
  expect(store.addChat('p', chat('n'))).toBe(true);
  expect(store.addChat('p', chat('n'))).toBe(false);
  expect(store.addChat('unknown', chat('m'))).toBe(false);
  // `projects` was read before the addition and shows it, because the list is changed in place.
  expect(ids(projects[0]?.chats)).toEqual(['n', 'a', 'b']);
  expect(listener.mock.calls).toEqual([[projects, projects, 'projects']]);
});

test('removing the running active chat clears it before the list is announced', () => {
  store.setActiveChat('a');
  store.startProcessing('a');
  heard = [];
  expect(store.removeChat('a')).toBe(true);
  expect(store.removeChat('a')).toBe(false);
  expect(heard).toEqual(['activeChatId', 'projects']);
  expect(store.isAnyChatProcessing()).toBe(false);
});

test('a new tree loses its duplicates and an active chat that is gone', () => {
  store.setActiveChat('c');
  heard = [];
  // The second project has no list of chats, which both the filtering and the search for the
  // active chat must bear.
  const projects = [project('p', 'a', 'b', 'a'), { id: 'old' } as Project];
  store.setProjects(projects);
  expect(ids(projects[0]?.chats)).toEqual(['a', 'b']);
  expect(heard).toEqual(['projects', 'activeChatId']);
  store.setProjects(projects);
  expect(heard).toHaveLength(2);
});

test('the running chats are announced when they change', () => {
  store.startProcessing('a');
  store.startProcessing('a');
  store.startProcessing('b');
  store.stopProcessing('c');
  store.clearAllProcessing();
  store.clearAllProcessing();
  // Starting a, starting b and the first clearing; the other three calls change nothing.
  expect(heard).toHaveLength(3);
});
