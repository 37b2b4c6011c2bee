/** Addresses, headers and error texts quote keys, and an agent may print what it has read. */
import { services } from './service-settings.ts';

const MASK = '[redacted]';

/**
 * Secrets that their form or their place gives away, also to a reader who has never been told of them. Of a word of many
 * megabytes, "{16,}" would exhaust the engine's stack, "{16}" with a star doesn't.
 */
const MARKED_SECRETS = [
  new RegExp(`${services.prod.keyPrefix}[\\w-]{8}[\\w-]*`, 'g'),
  // The keys of the AI vendors, and any token that is quoted with its header.
  /\bsk-[\w-]{16}[\w-]*|(?<=\bBearer\s)[\w.~+/=-]{20}[\w.~+/=-]*/g,
  // The edge service takes an account key of any form in the path, where an apostrophe stays as it is. A gateway that
  // redirects to a sign-in page encodes the address, and the next one encodes it again.
  /(?<=restore-script(?:\/|%(?:25)*2F))[^\s"<>\\]*[^\s'"<>\\]/gi,
  // Whoever knows the state of a browser sign-in can collect the key.
  /(?<=state(?:%(?:25)*3D|[^\w%]{1,5}))[\da-f-]{32,36}/gi,
  // The token of the local helper. A file's checksum looks the same, and is no loss.
  /(?<![\da-f])[\da-f]{64}(?![\da-f])/gi,
];

export function withoutSecrets(text: string, known: Iterable<string>): string {
  const spellings = [...known].flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]);
  // The longest first: of one that begins like another, the end would stay.
  spellings.sort((one, other) => other.length - one.length);
  let rest = text;
  for (const secret of spellings) if (secret) rest = rest.replaceAll(secret, MASK);
  for (const marked of MARKED_SECRETS) rest = rest.replace(marked, MASK);
  return rest;
}
