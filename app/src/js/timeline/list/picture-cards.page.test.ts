/*
 * Checks galleries and effect sheets end to end on a simulated chat page: events go in through
 * page.receive, and the assertions read the resulting elements, labels and focus. Each test starts
 * with a turn running in chat a, so cards are updated while live. Several tests keep references to
 * picture elements and compare them later, which proves that an update reuses them instead of
 * building new ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatPage } from '../../testing/chat-page.ts';

let page: ChatPage;

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  page = new ChatPage();
  page.startTurn(page.a);
});

// The page is closed while the stubs and any fake timers are still in place; only then are the
// real ones restored for the next test.
afterEach(() => {
  page.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Sending the same id again updates the existing gallery, which is how the tests make one grow.
 */
const gallery = (id: string, images: object[], fields = {}) =>
  page.receive(page.a, 'render_gallery', { gallery_id: id, images, ...fields });
const focusedLabel = () => document.activeElement?.getAttribute('aria-label');

test('a gallery shows 24 tiles until asked, and an upload changes neither its pictures nor the focus', () => {
  // One more than the limit of 24, so the first call sits exactly on the limit and shows no
  // button, while the second goes just past it.
  const images = Array.from({ length: 25 }, (_, index) => ({ path: `/icon-${index + 1}.png` }));
  gallery('many', images.slice(0, 24));
  expect(page.all('.render-show-all')).toEqual([]);
  gallery('many', images);
  expect([page.all('.render-tile').length, page.texts('.render-show-all')]).toEqual([24, ['Show all 25']]);
  page.all('.render-show-all')[0]?.click();
  // Collected after the click, so it holds all 25 pictures, including the one just revealed.
  const pictures = page.all('img');
  // This update names only two of the 25 pictures. The others must stay, and the two must be
  // matched to their existing tiles.
  gallery('many', [
    { ...images[0], asset_id: 7 },
    { ...images[1], upload_error: '<b>Too large' },
  ]);
  expect(page.all('img').every((picture, index) => picture === pictures[index])).toBe(true);
  // Opening the rest moves the focus to the first tile revealed, number 25, and the update must
  // not take it away.
  expect(focusedLabel()).toBe('Open icon-25');
  expect(page.texts('.render-count')).toEqual(['25 images · 1 uploaded']);
  expect(page.texts('.render-status').slice(0, 3)).toEqual(['7', 'Upload failed', '']);
  page.receive(page.a, 'done');
  expect(page.all('#messages > .render-gallery-entry .render-tile')).toHaveLength(25);
});

test('a copy tells how it went, and for as long again after a second press', async () => {
  vi.useFakeTimers();
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  // One entry for each case: a name with tabs and a line break, a picture without an asset id, and
  // one without a name.
  gallery('g', [
    { path: '/a', name: 'Gold\t\ncoin', asset_id: '1' },
    { path: '/b' },
    { path: '/c', asset_id: '2' },
  ]);
  const copyIds = '[aria-label="Copy asset IDs"]';
  const pressAndWait = (ms: number) => {
    page.all(copyIds)[0]?.click();
    return vi.advanceTimersByTimeAsync(ms);
  };
  await pressAndWait(1000);
  // Tabs separate the columns, so whitespace inside a name shrinks to one space. The picture
  // without an id is left out, and the nameless one takes its name from its path.
  expect(write).toHaveBeenCalledWith('Gold coin\trbxassetid://1\nc\trbxassetid://2');
  expect(page.texts(`${copyIds}, .render-announcement`)).toEqual(['Copied', 'Copied']);
  write.mockRejectedValue(new Error('Refused'));
  // Both ways of copying have to fail before the button reports a failure.
  vi.spyOn(document, 'execCommand').mockReturnValue(false);
  // The second press comes 1000 ms after the first. If the first press's 1500 ms timer were still
  // running, the label would reset 500 ms from here; instead it holds for 1499 ms and changes on
  // the next one.
  await pressAndWait(1499);
  expect(page.texts(copyIds)).toEqual(['Copy failed']);
  await vi.advanceTimersByTimeAsync(1);
  expect(page.texts(copyIds)).toEqual(['Copy IDs']);
});

test('a folder that does not open is told, once', async () => {
  const openExternal = vi.fn().mockRejectedValue(new Error('Nothing exists'));
  vi.stubGlobal('shellBridge', { openExternal });
  // This folder gets no button, so the single button found below belongs to the second gallery.
  gallery('elsewhere', [{ path: '/a' }], { dir: '/usr/bin' });
  gallery('g', [{ path: '/a' }], { dir: '/Quorvex/Renders/Gems' });
  const buttons = page.all('[aria-label="Open render folder"]');
  expect(buttons).toHaveLength(1);
  buttons[0]?.click();
  buttons[0]?.click();
  // The rejection arrives asynchronously, hence the wait. Two clicks must still leave one toast.
  await vi.waitFor(() => expect(document.querySelectorAll('.toast')).toHaveLength(1));
  expect(openExternal).toHaveBeenCalledWith('file:///Quorvex/Renders/Gems');
});

test('a sheet grows in place in its own chat, and the focus stays with its frame', () => {
  const frame = (path: string, time?: number, chat = page.a) =>
    page.receive(chat, 'chat_image', { path, vfx_sheet: 'Burst', vfx_time: time });
  const open = vi.fn();
  page.hub.openImagePreview = open;
  frame('/late.png', 0.5);
  const [picture] = page.all('img');
  page.all('.vfx-sheet-thumb')[0]?.focus();
  // The same path without a time counts as a frame of its own: it comes after the timed ones and
  // is stamped by position, as #3.
  frame('/late.png');
  frame('/early.png', 0.1);
  frame('/of-b.png', 0.2, page.b);
  // A blank sheet name makes this an ordinary chat image, the one .chat-image-entry expected
  // below.
  page.receive(page.a, 'chat_image', { path: '/plain.png', vfx_sheet: ' ' });
  expect(page.texts('.vfx-sheet-stamp')).toEqual(['0.10s', '0.50s', '#3']);
  expect(page.all('.chat-image-entry')).toHaveLength(1);
  // The earlier frame pushed this picture from first to second place, yet it is the same element,
  // and its label now says frame 2.
  expect(page.all('img')[1]).toBe(picture);
  expect(focusedLabel()).toBe('Open Burst, frame 2 at 0.50s');
  picture?.click();
  expect(open).toHaveBeenCalledWith(expect.stringContaining('late.png'), 'Burst, frame 2 at 0.50s');
  page.show(page.b);
  expect(page.texts('.vfx-sheet-stamp')).toEqual(['0.20s']);
});
