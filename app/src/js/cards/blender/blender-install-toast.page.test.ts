/*
 * Feeds the install notice made-up progress reports on fake timers and reads the toasts back from
 * the page. The module under test keeps its notice, hide timer and dismissed flag between tests,
 * so each test starts from the state that the one before it left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { showNoticeToast } from '../../ui/notice-toast.ts';
import { forgetBlenderInstall, updateBlenderInstallToast as update } from './blender-install-toast.ts';

const titles = () => [...document.querySelectorAll('.toast-title')].map((title) => title.textContent);

beforeEach(() => void vi.useFakeTimers());

// Taking the notice off the page is enough for a fresh start: the next report finds it
// disconnected and builds another.
afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
});

test('one notice follows the installation beside a notice of the same class, and goes when all is ready', () => {
  showNoticeToast({ icon: 'rotate-ccw', title: 'Restart', detail: '', class: 'blender-install-toast' });
  update(null);
  update({ state: 'ready' });
  update({ state: 'downloading', version: '4.5' });
  // Longer than the 4000 ms that the first ready report set. The download report cleared that
  // timer, or the notice would be gone here.
  vi.advanceTimersByTime(5000);
  expect(titles()).toEqual(['Restart', 'Installing Blender 4.5']);
  update({ state: 'ready', version: '4.5' });
  expect(titles()).toEqual(['Restart', 'Blender 4.5 installed']);
  vi.advanceTimersByTime(5000);
  expect(titles()).toEqual(['Restart']);
});

test('once dismissed it shows only how the installation ends, and a failure stays', () => {
  update({ state: 'downloading' });
  document.querySelector<HTMLElement>('.toast-close')?.click();
  update({ state: 'extracting' });
  vi.advanceTimersByTime(1000);
  expect(titles()).toEqual([]);
  // An ending gets past the dismissal and sets no hide timer, so it still stands a minute later.
  update({ state: 'error', error: '<b>Full</b>' });
  vi.advanceTimersByTime(60_000);
  expect(document.querySelector('.toast-detail')?.textContent).toContain('<b>Full</b>');
});

test('an installation that ended with its helper leaves no notice behind; a failure that was told stays', () => {
  update({ state: 'downloading', received: 1, total: 3 });
  forgetBlenderInstall();
  vi.advanceTimersByTime(1000);
  expect(titles()).toEqual([]);
  update({ state: 'downloading', received: 2, total: 3 });
  expect(titles()).toEqual(['Installing Blender']);
  update({ state: 'error' });
  forgetBlenderInstall();
  vi.advanceTimersByTime(1000);
  expect(titles()).toEqual(['Blender install failed']);
});
