/*
 * Drives Contents through a fake session whose events are emitted by hand, checking that the
 * previous document's load event leaves a newer load pending.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { Contents } from './contents.ts';

test('an error page that finishes late does not end the load of the page that replaces it', async () => {
  const session = Object.assign(new EventEmitter(), {
    id: 'page',
    send: vi.fn(async () => ({ result: {} })),
  });
  const browser = {
    version: { userAgent: 'Chrome/1', product: 'Chrome/1' },
    session: { on() {}, send: async () => ({}) },
    ended: new Promise(() => {}),
    // The target id doubles as the main frame's id, which the events below must carry.
    openWindow: async () => ({ targetId: 'main', session }),
    releaseDocuments: async () => {},
  };
  const surroundings = {
    browser: Promise.resolve(browser),
    shimPath: import.meta.filename,
    userAgentSuffix: () => '',
  };
  const contents = new Contents(surroundings as never, {});
  const blocked = vi.fn();
  contents.on('will-navigate', blocked);

  const url = 'http://app.example/';
  // The second load rejects this one with ERR_ABORTED, which would otherwise go unhandled.
  contents.load(url).catch(() => {});
  await vi.waitFor(() => expect(session.send).toHaveBeenCalledWith('Page.navigate', { url }));
  session.emit('Page.frameNavigated', { frame: { id: 'main', url } });
  contents.load('file:///shipped.html').catch(() => {});
  // The second load hasn't arrived, so this event must not clear it: with no load pending, the
  // request below would emit will-navigate.
  session.emit('Page.loadEventFired', {});
  const request = { url: 'file:///shipped.html' };
  session.emit('Fetch.requestPaused', { requestId: '1', frameId: 'main', request });
  expect(blocked).not.toHaveBeenCalled();
});
