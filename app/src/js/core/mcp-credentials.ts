/** Where the record of an MCP server may hold a credential. */
import { asRecord, readList, readText } from './outside-values.ts';

/** Shorter values (a port, "true") are ordinary words, which a text can't do without. */
export const MIN_CREDENTIAL_LENGTH = 8;

/** What follows a word like these, in an address or on a command line. */
const NAMED_SECRET = /(?:key|token|secret|password|bearer)[\s=:]+([^\s&]+)/gi;

/** For whoever keeps them out of a text: `withoutSecrets` takes them. */
export function credentialsOf(server: unknown): string[] {
  const { env, headers, url, args } = asRecord(server);
  const values = [env, headers].flatMap((fields) => Object.values(asRecord(fields)).map(readText));
  const line = [url, ...readList(args)].map(readText).join(' ');
  return [
    // A header's token is also quoted without the word before it.
    ...values.flatMap((value) => [value.trim(), ...value.split(/\s+/)]),
    ...Array.from(line.matchAll(NAMED_SECRET), ([, secret = '']) => secret),
    // Packages, folders and hosts stand there too. Nearly every key has a digit in it.
    ...line.split(/[^\w~+-]+/).filter((piece) => /\d/.test(piece)),
  ].filter((credential) => credential.length >= MIN_CREDENTIAL_LENGTH);
}
