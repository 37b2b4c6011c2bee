/** What a click on a link of a message does. The page itself never goes anywhere. */
import { openExternalUrl } from '../../core/community-links.ts';
import type { Hub } from '../../core/hub.ts';
import { readTrimmedText } from '../../core/outside-values.ts';
import { isOnAnotherComputer, showsAtOnce } from '../../ui/picture-addresses.ts';
import { keepPictureSize } from '../../ui/picture-sizes.ts';
import { replaceByLink } from '../../ui/sanitize.ts';

const KNOWN_SCHEME = /^(?:data|file|https?):/i;
const WEB_ADDRESS = /^https?:\/\//i;
const PREVIEWABLE_IMAGE = /\.(?:png|jpe?g|gif|webp|bmp|svg)$/i;

/** Agents name pictures by their paths; those become `file:` addresses. */
export function normalizeMessageLinkHref(href: unknown): string {
  const address = readTrimmedText(href);
  if (!address || KNOWN_SCHEME.test(address)) return address;
  // Markdown hands a backslash over encoded.
  const path = address.replace(/\\|%5c/gi, '/');
  if (/^[a-z]:\//i.test(path)) return `file:///${encodePath(path)}`;
  return /^(?:\/|(?:\\|%5c){2})/i.test(address) ? `file://${encodePath(path)}` : address;
}

/** Markdown has encoded the path already, but for what marks a query or a fragment elsewhere. */
function encodePath(path: string): string {
  const plain = path.replace(/(?:%[0-9a-f]{2})+/gi, decode);
  // Half a character pair can't be encoded.
  const whole = plain.replace(/\p{Surrogate}/gu, '\uFFFD');
  return encodeURI(whole).replace(/[?#]/g, encodeURIComponent);
}

function decode(sequence: string): string {
  try {
    return decodeURIComponent(sequence);
  } catch {
    // The name has percent signs of its own.
    return sequence;
  }
}

export function isPreviewableImageLink(href: unknown): boolean {
  if (typeof href !== 'string') return false;
  const address = href.split('#', 1)[0]?.split('?', 1)[0] ?? '';
  return PREVIEWABLE_IMAGE.test(address.trim());
}

/** Pictures come from where their links would lead, and files of this computer through the helper. */
function showLocalPictures(hub: Hub, element: ParentNode): void {
  for (const picture of element.querySelectorAll('img')) {
    const address = normalizeMessageLinkHref(picture.getAttribute('src'));
    const source = hub.normalizeLocalPreviewSrc(address);
    if (showsAtOnce(source, document.baseURI)) {
      picture.src = source;
      keepPictureSize(picture);
    } else replaceByLink(picture, address);
  }
}

export function enhanceMessageLinks(hub: Hub, element: ParentNode): void {
  showLocalPictures(hub, element);
  for (const link of element.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    const address = normalizeMessageLinkHref(link.getAttribute('href'));
    if (!address) {
      // An empty address is the page's own.
      link.removeAttribute('href');
      continue;
    }
    link.href = address;
    link.target = '_blank';
    link.rel = 'noopener noreferrer';
    link.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      openLink(hub, address, link.textContent.trim());
    });
  }
}

function openLink(hub: Hub, address: string, label: string): void {
  if (isOnAnotherComputer(address)) return;
  if (isPreviewableImageLink(address)) hub.openImagePreview(address, label || 'Image preview');
  else if (WEB_ADDRESS.test(address)) openExternalUrl(address);
}
