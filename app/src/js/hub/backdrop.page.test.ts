/*
 * Runs the real class logic against a fake bridge and compares the body's classes after start and
 * after one later message from the host. The classes are compared as one string, so their order
 * counts too: "has-backdrop" stands before "native-blur-success" because it was added at start.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BridgeEvents } from '../core/bridge.ts';
import type { OfferedBridge } from '../core/platform.ts';
import { applyBackdropClasses } from './backdrop.ts';

beforeEach(() => vi.spyOn(console, 'log').mockImplementation(() => {}));

afterEach(() => {
  // All cases share one document, and classes left by one would show up in the next.
  document.body.className = '';
  vi.restoreAllMocks();
});

interface Windows {
  isWindows11?: boolean;
  enabled?: boolean;
}

/** The host's bridge; `tell` sends what the host has to say later. */
function createBridge({ isWindows11 = true, enabled = true }: Windows) {
  // Stays a no-op when the page never subscribes, as with the effect turned off at start, where
  // the setup returns before it listens for the blur status.
  let onBlurStatus = (_status: BridgeEvents['native-blur-status']) => {};
  let onSetting = (_enabled: boolean) => {};
  const bridge: Partial<OfferedBridge> = {
    isWindows11: async () => isWindows11,
    getTransparencySetting: async () => enabled,
    onNativeBlurStatus: (listener) => {
      onBlurStatus = listener;
    },
    onTransparencySetting: (listener) => {
      onSetting = listener;
    },
  };
  const tell = {
    status: (applied: boolean, transparencyEnabled = true) => onBlurStatus({ applied, transparencyEnabled }),
    setting: (on: boolean) => onSetting(on),
  };
  return { bridge: bridge as OfferedBridge, tell };
}

type Tell = ReturnType<typeof createBridge>['tell'];

test.each<[string, Windows, (tell: Tell) => void, string]>([
  ['before the host speaks', {}, () => {}, 'win11-css-fallback has-backdrop'],
  ['on an earlier Windows', { isWindows11: false }, () => {}, 'win10-fallback has-backdrop'],
  ['with the effect', {}, (tell) => tell.status(true), 'has-backdrop native-blur-success'],
  ['without the effect', {}, (tell) => tell.status(false), 'win11-css-fallback'],
  [
    'with effects off in the system',
    {},
    (tell) => tell.status(true, false),
    'native-blur-success transparency-disabled',
  ],
  [
    'turned off in the settings',
    {},
    (tell) => tell.setting(false),
    'win11-css-fallback transparency-disabled-by-user',
  ],
  ['off at start', { enabled: false }, () => {}, 'transparency-disabled-by-user'],
  ['off at start and turned on', { enabled: false }, (tell) => tell.setting(true), ''],
])('the window %s', async (_case, windows, act, classes) => {
  const { bridge, tell } = createBridge(windows);
  // The listeners are registered only after the bridge's answers have been awaited, so the host
  // may speak only after this.
  await applyBackdropClasses(bridge);
  act(tell);
  expect(document.body.className).toBe(classes);
});
