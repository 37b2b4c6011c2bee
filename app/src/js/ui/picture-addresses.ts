/**
 * Which pictures a message may show by itself. Whoever can make the agent write `![](https://…/?k=…)` would otherwise
 * be sent what it has read, as soon as the reply is drawn.
 */
import { services } from '../core/service-settings.ts';

/** Origins whose owners learn nothing new from a request. */
export function ownOrigins({ helperPort, prod, test } = services): string[] {
  const sites = [prod, test].flatMap(({ app, site, siteFallback }) => [app, site, siteFallback]);
  return [`http://localhost:${helperPort}`, `http://127.0.0.1:${helperPort}`, ...sites];
}

/** Loading such a file would already log in at that host. An address without a scheme counts from the page's file. */
export function isOnAnotherComputer(address: string): boolean {
  // Some parsers fold these slashes into one, others hand them to the system as a share.
  if (/^(?:file:[/\\]{2})?[/\\]{2}/i.test(address.replace(/\s/g, ''))) return true;
  const url = URL.parse(address, 'file:///');
  return url?.protocol === 'file:' && (url.hostname !== '' || /^(?:\/|%2f|%5c){2}/i.test(url.pathname));
}

/**
 * True for data, for files of this computer and for what the application's own services serve. Any other picture stands
 * as a link. `pageAddress` is what an address without a scheme counts from.
 */
export function showsAtOnce(source: string, pageAddress: string, origins = ownOrigins()): boolean {
  if (isOnAnotherComputer(source)) return false;
  const url = URL.parse(source, pageAddress);
  if (!url) return false;
  // A drive letter reads as a scheme.
  if (/^(?:data|blob|file|[a-z]):$/.test(url.protocol)) return true;
  const isOwn = origins.includes(url.origin) || url.origin === URL.parse(pageAddress)?.origin;
  // The helper would fetch a file of another computer in the page's place.
  const passesOn = [...url.searchParams.values()].some(isOnAnotherComputer);
  return /^https?:$/.test(url.protocol) && isOwn && !passesOn;
}
