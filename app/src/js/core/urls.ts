/** Addresses that are derived from others: the helper's HTTP side from its socket, the site from the configuration. */
import { readTrimmedText } from './outside-values.ts';
import { services } from './service-settings.ts';

export const DEFAULT_LOCAL_SERVER_BASE = `http://localhost:${services.helperPort}`;

/** For requests that must always have somewhere to go. */
export function wsUrlToHttpBase(wsUrl: unknown, fallback: string = DEFAULT_LOCAL_SERVER_BASE): string {
  if (typeof wsUrl !== 'string' || !wsUrl.trim()) return fallback;
  return wsUrl.replace(/^ws(?=s?:)/i, 'http').replace(/\/ws$/, '');
}

/** For addresses that are shown, where none is better than a guess: empty without a usable address. */
export function wsUrlToHttpOrigin(wsUrl: unknown): string {
  if (typeof wsUrl !== 'string' || !URL.canParse(wsUrl)) return '';
  const { protocol, host } = new URL(wsUrl);
  if (!host) return '';
  return `${protocol === 'wss:' ? 'https' : 'http'}://${host}`;
}

export function siteUrlFromConfig(
  config: { siteUrl?: unknown } | null | undefined,
  fallback: string = services.prod.site,
): string {
  const site = readTrimmedText(config?.siteUrl);
  return site ? site.replace(/\/+$/, '') : fallback;
}

/** The address of a folder on this computer, with what would end or change its path written out. */
export function folderUrl(folder: string): string {
  const segments = folder.trim().replaceAll('\\', '/').replace(/^\/+/, '').split('/');
  // A drive letter keeps its colon.
  const encoded = segments.map((segment) =>
    /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment),
  );
  return `file:///${encoded.join('/')}`;
}
