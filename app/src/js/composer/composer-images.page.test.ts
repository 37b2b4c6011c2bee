import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestChat, createTestHub, type TestHub } from '../testing/test-hub.ts';
import { el } from '../ui/dom.ts';
import { formatBytes } from './image-files.ts';

let hub: TestHub;
let alert: string[];

beforeEach(() => {
  const ids = ['composer-image-previews', 'chat-announcements'] as const;
  document.body.append(...ids.map((id) => el('div', { id })), el('textarea', { id: 'input-message' }));
  hub = createTestHub({ chats: [createTestChat({ id: 'a' }), createTestChat({ id: 'b' })] });
  alert = [];
  hub.showAppAlertModal = (_title, message) => void alert.push(message);
});

afterEach(() => {
  document.body.replaceChildren();
});

const file = (type = 'image/png', size = 3) => new File([new Uint8Array(size)], 'a', { type });
const names = () => [...document.querySelectorAll('img')].map(({ alt }) => alt);

test('pictures stay with their chat, at most four, also when two batches meet', async () => {
  const first = hub.addComposerImageFiles([file('image/x-png'), file(), file()]);
  const second = hub.addComposerImageFiles([file(), file('image/jpg')]);
  hub.activeChat = hub.store.getChatById('b');
  await Promise.all([first, second]);
  expect(names()).toEqual([]);

  hub.activeChat = hub.store.getChatById('a');
  hub.renderComposerImagePreview();
  expect(names()).toEqual([1, 2, 3, 4].map((number) => `Attached image ${number}`));
  expect(hub.getComposerImages('a')[0]).toEqual({ mime_type: 'image/png', data: 'AAAA' });
  expect(document.getElementById('chat-announcements')?.lastChild?.textContent).toBe('4 images attached');
  await hub.addComposerImageFiles([file()]);
  expect(alert).toEqual(['You can attach up to 4 images per prompt.']);

  document.querySelector<HTMLElement>('[aria-label="Remove image 2"]')?.click();
  expect(names()).toHaveLength(3);
  expect(document.activeElement?.id).toBe('input-message');
  expect(hub.calls).toContain('messageSender.updateButton');
});

test.each([
  ['application/pdf', 3, 'Only image files are supported.'],
  ['image/svg+xml', 3, 'Supported image formats are PNG, JPEG, WEBP, and GIF.'],
  ['image/png', 5 * 1024 * 1024 + 1, 'Each image must be 5.0 MB or smaller.'],
  ['image/png', 0, 'Clipboard image is empty.'],
])('a bad file (%s, %i bytes) keeps its whole batch out', async (type, size, message) => {
  await hub.addComposerImageFiles([file(), file(type, size)]);
  expect(alert).toEqual([message]);
  expect(hub.getComposerImages()).toEqual([]);
});

test.each([[true], [false]])('a picture is pasted; text beside it: %s', async (withText) => {
  const clipboardData = new DataTransfer();
  clipboardData.items.add(file());
  if (withText) clipboardData.setData('text/plain', 'a door');
  const event = new ClipboardEvent('paste', { clipboardData, cancelable: true });
  hub.handleComposerPaste(event);
  await vi.waitFor(() => expect(names()).toHaveLength(1));
  expect(event.defaultPrevented).toBe(!withText);
});

test.each([
  [0, '0 B'],
  [512, '512 B'],
  [1536, '1.5 KB'],
  [1_000_000, '977 KB'],
  [10_485_760, '10 MB'],
])('%i bytes: %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});
