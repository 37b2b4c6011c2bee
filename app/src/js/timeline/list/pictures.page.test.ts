/** Pictures of the user's disk, in replies and by themselves. */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { ChatPage } from '../../testing/chat-page.ts';
import { loadStyles } from '../../testing/load-styles.ts';
import { el } from '../../ui/dom.ts';
import { toImageSource } from '../../ui/local-image-source.ts';

let page: ChatPage;

// The tests below measure real boxes, so the app's styles have to be in place before the first
// page opens.
beforeAll(loadStyles);

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  page = new ChatPage();
});

afterEach(() => {
  page.close();
  vi.restoreAllMocks();
});

const say = (text: string) => page.receive(page.a, 'agent_text', { content: { text } });

test('a picture of a reply comes from this computer through the helper, and from another one as a link', () => {
  // A space, a Windows drive with backslashes and an escaped `#`: `a%23b.png` has to be read as
  // `a#b.png` before it is encoded again for the helper.
  const local = ['/home/me/my shot.png', 'C:\\shots\\a.png', 'file:///home/me/a%23b.png'];
  // Spellings of another host. `/%2Fhost` belongs here because `%2F` decodes to a slash, which
  // makes it `//host`.
  const far = [
    '\\\\host\\a.png',
    '//host/a.png',
    '/%2Fhost/a.png',
    'file:////host/a.png',
    'file://host/a.png',
  ];
  // Angle brackets let a Markdown address contain a space, which `my shot.png` needs.
  say([...local, ...far].map((path) => `![shot](<${path}>)`).join('\n\n'));
  const served = ['/home/me/my shot.png', 'C:/shots/a.png', '/home/me/a#b.png'];
  // Compares the whole list, so a far path drawn as an image would fail here too.
  expect(page.all('img').map((picture) => picture.getAttribute('src'))).toEqual(
    served.map((path) =>
      toImageSource(`file:///${path.split('/').map(encodeURIComponent).join('/')}`, location.origin),
    ),
  );
  expect(page.texts('a')).toEqual(far.map(() => 'shot'));
});

test('a picture that stands alone in a prompt has an even frame', async () => {
  // A data URL is a header, a comma and the Base64 text. The item carries the bare text, with its
  // type beside it.
  const [, data = ''] = el('canvas', { width: 400, height: 290 }).toDataURL().split(',');
  const images = [{ mime_type: 'image/png', data }];
  page.a.timeline = [{ type: 'user', id: 'u', timestamp: 1, content: '', images }];
  page.show(page.a);
  // An element that isn't there yet measures as an empty box, so polling goes on instead of
  // throwing.
  const measure = (part: string) => page.all(part)[0]?.getBoundingClientRect() ?? new DOMRect();
  await expect.poll(() => measure('img').height).toBeGreaterThan(100);
  const [bubble, picture] = [measure('.message-content'), measure('.message-image-item')];
  expect([picture.left - bubble.left, picture.top - bubble.top, bubble.bottom - picture.bottom]).toEqual([
    5, 5, 5,
  ]);
});

test('a long path in a caption wraps', () => {
  const caption = 'MMMMM/'.repeat(33);
  page.receive(page.a, 'chat_image', { path: '/home/me/shot.png', caption });
  const [shown] = page.all('figcaption');
  expect(shown?.textContent).toBe(caption);
  // Content that sticks out makes `scrollWidth` the larger one. Two missing values would be equal
  // as well, but the check above has already found the caption.
  expect(shown?.scrollWidth).toBe(shown?.clientWidth);
});

/**
 * Gives a blob URL, because revoking it later makes the file disappear at a chosen moment.
 */
async function paint(width: number, height: number): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')?.fillRect(0, 0, width, height);
  return URL.createObjectURL(await canvas.convertToBlob());
}

test.each([
  ['of its own', (path: string) => ({ type: 'image', path, source: 'studio', caption: '' })],
  ['of a reply', (path: string) => ({ type: 'assistant', content: `![shot](${path})` })],
])('a picture %s keeps its height when its file is gone', async (_, picture) => {
  const path = await paint(400, 290);
  const base = { id: 'p', timestamp: 1 };
  page.a.timeline = [
    { ...base, ...picture(path) },
    { ...base, id: 't', type: 'assistant', content: 'Below' },
  ] as TimelineItem[];
  const positionOfText = () => page.all('.message-content').at(-1)?.getBoundingClientRect().top;
  page.show(page.a);
  // The picture must have loaded once, or there would be no height to keep.
  await expect.poll(() => page.all('img.is-sized')).toHaveLength(1);
  const before = positionOfText();
  URL.revokeObjectURL(path);
  page.show(page.a);
  // Checked three times: right after the new render, once the failure is known, and after a render
  // that starts with the picture missing.
  expect(positionOfText()).toBe(before);
  await expect.poll(() => page.all('img.is-missing')).toHaveLength(1);
  expect(positionOfText()).toBe(before);
  page.show(page.a);
  expect(positionOfText()).toBe(before);
});

test('a picture that the helper could not serve while it was away shows once it is back', async () => {
  page.a.timeline = [
    { type: 'image', id: 'p', timestamp: 1, path: await paint(40, 30), source: 'studio', caption: '' },
  ];
  page.show(page.a);
  await expect.poll(() => page.all('img.is-sized')).toHaveLength(1);
  // The blob URL stays valid and only the event reports a failure, so loading again can succeed.
  page.all('img')[0]?.dispatchEvent(new Event('error'));
  expect(page.all('img.is-missing')).toHaveLength(1);
  page.hub.messageRenderer.onHelperConnected();
  await expect.poll(() => page.all('img.is-missing')).toEqual([]);
});
