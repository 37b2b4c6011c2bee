/*
 * Checks the order in which a link finds its opener: host, then new window, then nobody. The stubs
 * add up within the test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { DISCORD_INVITE_URL, openDiscordInvite } from './community-links.ts';

afterEach(() => vi.unstubAllGlobals());

test('a link goes to the host, else to a new window, never into this one', () => {
  // Null is what window.open gives with noopener, so the result can't depend on a window handle.
  const open = vi.fn(() => null);
  const openExternal = vi.fn(async () => {});

  expect(openDiscordInvite()).toBe('none');
  vi.stubGlobal('open', open);
  expect(openDiscordInvite()).toBe('window');
  expect(open).toHaveBeenCalledWith(DISCORD_INVITE_URL, '_blank', 'noopener,noreferrer');
  vi.stubGlobal('shellBridge', { openExternal });
  expect(openDiscordInvite()).toBe('external');
  expect(openExternal).toHaveBeenCalledWith(DISCORD_INVITE_URL);
  expect(open).toHaveBeenCalledOnce();
});
