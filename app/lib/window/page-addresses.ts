/** Which addresses the main window may show, and which of them may use the bridge. */
import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface PagePlaces {
  /** Bare origins. */
  appUrl: string;
  siteUrl: string;
  isDevLaunch: boolean;
  /** Path of the page that ships with the application. */
  shippedPage: string;
}

/** Whether the page may take its main frame to the address. */
export function isAllowedNavigation(address: unknown, places: PagePlaces): boolean {
  if (typeof address !== 'string') return false;
  if (address === 'about:blank') return true;
  if (!URL.canParse(address)) return places.isDevLaunch && address.startsWith('file://');
  const { protocol, origin } = new URL(address);
  if (places.isDevLaunch && protocol === 'file:') return true;
  return origin === places.appUrl || origin === places.siteUrl;
}

function isShippedPage(url: URL, shippedPage: string): boolean {
  try {
    // On Windows an address has its drive letter in upper case, the application's path as it was typed.
    return relative(fileURLToPath(url), shippedPage) === '';
  } catch {
    return false; // The address of a file on another computer has no local path.
  }
}

/** Whether a document at the address may send requests to the host. */
export function mayUseBridge(address: string, places: PagePlaces): boolean {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol === 'file:') return places.isDevLaunch || isShippedPage(url, places.shippedPage);
  return url.origin === places.appUrl || url.origin === places.siteUrl;
}

/** All local files count as one origin, as they do for the framework. */
export function isSameOrigin(first: string, second: string): boolean {
  if (!URL.canParse(first) || !URL.canParse(second)) return false;
  const [one, other] = [new URL(first), new URL(second)];
  return one.protocol === other.protocol && one.host === other.host;
}
