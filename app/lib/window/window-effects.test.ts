import { afterEach, expect, test, vi } from 'vitest';
import { applyWindowEffects, isWindows11, readTransparencySwitch } from './window-effects.ts';

test.each([
  ['win32', '10.0.22000', true],
  ['win32', '10.0.22631', true],
  ['win32', '10.0.19045', false],
  ['win32', '10.0', false],
  ['win32', '10.0.x', false],
  ['linux', '10.0.22631', false],
])('%s %s is Windows 11: %s', (platform, release, expected) => {
  expect(isWindows11(platform, release)).toBe(expected);
});

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['10.0.19045', false],
  ['10.0.22000', false],
  ['10.0.22621', true],
])('Windows %s gives the window a backdrop: %s', (release, expected) => {
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'win32' } }));
  vi.spyOn(console, 'log').mockReturnValue();
  const setBackgroundMaterial = vi.fn();
  expect(applyWindowEffects({ setBackgroundMaterial }, release)).toBe(expected);
  expect(setBackgroundMaterial).toHaveBeenCalledTimes(expected ? 1 : 0);
});

test.each([
  ['\r\n    EnableTransparency    REG_DWORD    0x0\r\n', false],
  ['\r\n    enabletransparency    REG_DWORD    0x1\r\n', true],
  ['', null],
])('registry output %j: %s', (output, expected) => {
  expect(readTransparencySwitch(output)).toBe(expected);
});
