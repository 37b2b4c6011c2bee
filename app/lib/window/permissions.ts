/** What our own page may use of the machine. Every other page and frame gets nothing. */
import type { HostPermissionDetails, HostWebContents } from '../../platform/host-platform.ts';
import { isSameOrigin, mayUseBridge, type PagePlaces } from './page-addresses.ts';

const NEEDED_PERMISSIONS: ReadonlySet<string> = new Set([
  'notifications',
  'clipboard-sanitized-write',
  // A video may fill the screen.
  'fullscreen',
  // The page from the app origin reaches the helper on this machine; releases differ in what they call that.
  'local-network-access',
  'local-network',
  'loopback-network',
]);

export function guardPermissions(contents: HostWebContents, places: PagePlaces): void {
  const isOwnMainFrame = (asking: object, { isMainFrame, requestingUrl = '' }: HostPermissionDetails) =>
    asking === contents && isMainFrame && mayUseBridge(requestingUrl, places);
  const isOwnOrigin = (origin: string) => {
    // The session outlives its window.
    const shown = contents.isDestroyed() ? '' : contents.getURL();
    return mayUseBridge(shown, places) && isSameOrigin(origin, shown);
  };

  contents.session.setPermissionRequestHandler((asking, permission, answer, details) =>
    answer(NEEDED_PERMISSIONS.has(permission) && isOwnMainFrame(asking, details)),
  );
  contents.session.setPermissionCheckHandler(
    (asking, permission, origin, details) =>
      NEEDED_PERMISSIONS.has(permission) && (asking ? isOwnMainFrame(asking, details) : isOwnOrigin(origin)),
  );
}
