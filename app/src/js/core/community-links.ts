import { shellBridge } from './platform.ts';
import { services } from './service-settings.ts';

export const DISCORD_INVITE_URL = services.discordInvite;

/** Who opened a link: the system's browser, a new window of this page, or nobody. */
export type LinkOpener = 'external' | 'window' | 'none';

/** Opens a link outside the application's window, which never navigates away. */
export function openExternalUrl(url: string): LinkOpener {
  const opening = shellBridge()?.openExternal?.(url);
  if (opening) {
    opening.catch((error: unknown) => console.warn('[LINKS] The host could not open a link:', error));
    return 'external';
  }
  if (typeof globalThis.open !== 'function') return 'none';
  globalThis.open(url, '_blank', 'noopener,noreferrer');
  return 'window';
}

export function openDiscordInvite(): LinkOpener {
  return openExternalUrl(DISCORD_INVITE_URL);
}
