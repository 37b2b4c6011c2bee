/**
 * Keeps secrets out of all that the host writes down, whoever has worded it. The browser, for one, logs the address of
 * every request that fails, and the helper's output is copied as it comes.
 */
import { format } from 'node:util';
import { asRecord, parseJson, readText } from '../../src/js/core/outside-values.ts';
import { withoutSecrets } from '../../src/js/core/without-secrets.ts';

/** Shorter values (a port, "true") are ordinary words, which a log can't do without. */
const CREDENTIALS = /\S{8,}/g;

const known = new Set<string>();

/** Takes a secret as it is stored: a key, or a record with the environment and headers of an MCP server. */
export function keepOutOfLogs(stored: string): void {
  const values = Object.values(asRecord(parseJson(stored))).flatMap((fields) =>
    Object.values(asRecord(fields)),
  );
  for (const value of [stored, ...values]) {
    for (const credential of readText(value).match(CREDENTIALS) ?? []) known.add(credential);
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
