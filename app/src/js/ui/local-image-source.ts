/**
 * Pictures that an agent or a playtest left on the user's disk come as paths or `file:` addresses; the page loads them
 * through the local helper. Everything else is an address already.
 */
import { readTrimmedText } from '../core/outside-values.ts';

const WEB_OR_DATA = /^(?:https?|data):/i;
const ABSOLUTE_PATH = /^(?:[a-z]:[\\/]|\/|\\\\)/i;

/** An address to load a picture from; empty when there is none. `helperOrigin` is empty while the helper isn't known. */
export function toImageSource(source: unknown, helperOrigin: string): string {
  const address = readTrimmedText(source);
  if (!address || !helperOrigin || WEB_OR_DATA.test(address)) return address;
  const path = ABSOLUTE_PATH.test(address) ? decodeWhole(address) : pathOfFileAddress(address);
  if (path === null) return address;
  // Half a character pair can't be encoded.
  const encodable = path.replace(/\p{Surrogate}/gu, '\uFFFD');
  return `${helperOrigin}/playtest-image?path=${encodeURIComponent(encodable)}`;
}

/** Paths from Markdown links come encoded; one that isn't fails to decode and is taken as it stands. */
function decodeWhole(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Parsed before it is decoded: a folder may hold `#`, `?` or `%` in its name. */
function pathOfFileAddress(address: string): string | null {
  if (!/^file:/i.test(address) || !URL.canParse(address)) return null;
  const path = new URL(address).pathname.replace(/(?:%[0-9a-f]{2})+/gi, decodeWhole);
  return /^\/[a-z]:/i.test(path) ? path.slice(1) : path;
}
