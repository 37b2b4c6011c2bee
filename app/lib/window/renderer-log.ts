import { appendFile, readFile, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { RendererDiagnostic } from '../../src/js/core/bridge.ts';
import { isMissingPath } from '../../src/js/core/errors.ts';
import { asRecord, readText } from '../../src/js/core/outside-values.ts';
import { services } from '../../src/js/core/service-settings.ts';
import { inOrder } from '../system/in-order.ts';
import { forLog } from '../system/log-guard.ts';
import { replaceFile } from '../system/replace-file.ts';

const MAX_LOG_BYTES = 8 * 1024 * 1024;
const MAX_MESSAGE_LENGTH = 8000;
const LEVEL_NAMES = ['debug', 'info', 'warn', 'error'];

let logPath = '';

export function init(userDataPath: string): void {
  logPath = join(userDataPath, 'quorvex-renderer.log');
  for (const path of [logPath, `${logPath}.1`]) {
    inOrder(logPath, () => removeOldKeys(path)).catch((error: unknown) => {
      if (!isMissingPath(error)) console.error('[RENDERER] Keys of earlier versions stay in the log:', error);
    });
  }
}

/** Earlier versions logged the account key with each request that failed. */
async function removeOldKeys(path: string): Promise<void> {
  const log = await readFile(path);
  if (log.includes(services.prod.keyPrefix)) await replaceFile(path, forLog(log.toString()));
}

export interface ConsoleMessage {
  /** 0 debug, 1 info, 2 warning, 3 error. */
  level: number;
  message: string;
  line: number;
  sourceId: string;
}

const LEVEL_NUMBERS: Readonly<Record<string, number>> = { debug: 0, info: 1, warning: 2, error: 3 };

/** Older releases of the framework pass everything as further arguments, newer ones on the event. */
export function readConsoleMessage(event: object, ...older: unknown[]): ConsoleMessage {
  const newer: { level?: unknown; message?: unknown; lineNumber?: unknown; sourceId?: unknown } = event;
  const [level, message, line, sourceId] =
    older.length > 0 ? older : [newer.level, newer.message, newer.lineNumber, newer.sourceId];
  return {
    level: typeof level === 'number' ? level : (LEVEL_NUMBERS[String(level)] ?? 1),
    message: readText(message),
    line: typeof line === 'number' ? line : 0,
    sourceId: readText(sourceId),
  };
}

export function formatLogLine({ level, message, line, sourceId }: ConsoleMessage, now: Date): string {
  const fileName = forLog(sourceId)
    .replace(/[?#].*$/, '')
    // What hides a key doesn't say which request it was.
    .split(/[\\/](?!\[redacted\]$)/)
    .at(-1);
  const place = sourceId ? ` (${fileName}:${line})` : '';
  // Keys are taken out before the text is cut: half a key would not be found.
  const text = forLog(message).slice(0, MAX_MESSAGE_LENGTH);
  return `${now.toISOString()} [${LEVEL_NAMES[level] ?? level}] ${text}${place}\n`;
}

async function append(text: string): Promise<void> {
  const { size } = await stat(logPath).catch(() => ({ size: 0 }));
  if (size > MAX_LOG_BYTES) await rename(logPath, `${logPath}.1`).catch(() => {});
  await appendFile(logPath, text);
}

/** Never disturbs the window: a full disk or a locked file loses lines. */
export function appendRendererLog(message: ConsoleMessage): void {
  const text = formatLogLine(message, new Date());
  inOrder(logPath, () => append(text)).catch(() => {});
}

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise);
const numberOrBlank = (value: unknown) => (Number.isFinite(value) ? value : '');

export function normalizeDiagnostic(record: unknown): Record<keyof RendererDiagnostic, unknown> {
  const { kind, message, source, line, column, stack } = asRecord(record);
  return {
    kind: textOr(kind, 'unknown'),
    message: textOr(message, ''),
    source: textOr(source, ''),
    line: numberOrBlank(line),
    column: numberOrBlank(column),
    stack: textOr(stack, ''),
  };
}

/** An uncaught error of the page, for the host's error output. */
export function logRendererDiagnostic(record: unknown): void {
  console.error('[RENDERER]', JSON.stringify(normalizeDiagnostic(record)));
}
