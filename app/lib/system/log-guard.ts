/**
 * Keeps secrets out of all that the host writes down, whoever has worded it. The browser, for one, logs the address of
 * every request that fails, and the helper's output is copied as it comes.
 */
import type { Readable } from 'node:stream';
import { format } from 'node:util';
import { credentialsOf, MIN_CREDENTIAL_LENGTH } from '../../src/js/core/mcp-credentials.ts';
import { parseJson } from '../../src/js/core/outside-values.ts';
import { withoutSecrets } from '../../src/js/core/without-secrets.ts';

const known = new Set<string>();

/** Takes a secret as it is stored: a key, or the credentials of an MCP server. */
export function keepOutOfLogs(stored: string): void {
  for (const secret of [stored.trim(), ...credentialsOf(parseJson(stored))]) {
    if (secret.length >= MIN_CREDENTIAL_LENGTH) known.add(secret);
  }
}

export function forLog(text: string): string {
  return withoutSecrets(text, known);
}

/** From here on all output of this process passes `forLog`. */
export function guardConsole(): void {
  for (const level of ['debug', 'log', 'info', 'warn', 'error'] as const) {
    const write = console[level];
    console[level] = (...values: unknown[]) => write(forLog(format(...values)));
  }
}

/** Hands on what another program prints, in whole lines only: a secret may arrive in two pieces. */
export function readOutput(output: Readable, write: (text: string) => void): void {
  let begun = '';
  output.setEncoding('utf8').on('data', (text: string) => {
    const end = Math.max(text.lastIndexOf('\n'), text.lastIndexOf('\r')) + 1;
    if (end > 0) write((begun + text.slice(0, end)).trim());
    begun = end > 0 ? text.slice(end) : begun + text;
  });
  output.on('end', () => begun && write(begun.trim()));
}
