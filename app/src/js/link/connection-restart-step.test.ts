/*
 * Checks the choices behind the restart step that need no page: platform, version and copy.
 */
import { expect, test } from 'vitest';
import { detectPlatform, restartStepCopy, shellVersionFromUserAgent } from './connection-restart-step.ts';

// The bridge's 'linux' beats a Windows user agent. With both Mac and Linux named, the Mac pattern
// wins because it is tried first.
test.each([
  [{ getPlatform: () => 'linux' as const }, 'Windows', 'linux'],
  [{}, 'Mac OS X; Linux', 'darwin'],
  [
    {
      getPlatform() {
        throw new Error('gone');
      },
    },
    'Windows NT',
    'win32',
  ],
  [{}, 'X11', 'linux'],
  [{}, '', 'unknown'],
])('platform %#', (bridge, userAgent, platform) => {
  expect(detectPlatform(bridge, userAgent)).toBe(platform);
});

// A version has to start with a digit and is cut after 24 characters, here 11 for '1.0.0-beta.'
// and 13 more.
test.each([
  ['Chrome/130 QuorvexStudio/1.3.3 Safari', '1.3.3'],
  ['QuorvexStudio/dev', 'unknown'],
  ['QuorvexStudio/1.0.0-beta.123456789012345678', '1.0.0-beta.1234567890123'],
])('%s is version %s', (userAgent, version) => {
  expect(shellVersionFromUserAgent(userAgent)).toBe(version);
});

test('a Mac keeps running without its window, so closing that is no restart', () => {
  expect(restartStepCopy('darwin').canClose).toBe(false);
  expect(restartStepCopy('unknown').canClose).toBe(true);
});
