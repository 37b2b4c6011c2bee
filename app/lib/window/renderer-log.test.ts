import { existsSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../testing/new-folder.ts';
import {
  appendRendererLog,
  formatLogLine,
  init,
  normalizeDiagnostic,
  readConsoleMessage,
} from './renderer-log.ts';

const MAX_LOG_BYTES = 8_388_608;

test.each([
  [1, 'hello', 12, 'https://app.quorvex.example/js/page.js?v=3', '[info] hello (page.js:12)'],
  [2, 'x'.repeat(10_000), 0, '', `[warn] ${'x'.repeat(8000)}`],
  [9, '', 0, '', '[9] '],
  [
    3,
    '503',
    0,
    'https://quorvex.example/edge/restore-script/a-key',
    '[error] 503 (restore-script/[redacted]:0)',
  ],
  // Only a whole key is known as one, so it must go before the line is cut.
  [1, `${'x'.repeat(7990)} qvx_${'1'.repeat(40)}`, 0, '', `[info] ${'x'.repeat(7990)} [redacted`],
])('a line of level %s', (level, message, line, sourceId, text) => {
  const now = new Date(Date.UTC(2026, 0, 2, 3, 4, 5, 6));
  expect(formatLogLine({ level, message, line, sourceId }, now)).toBe(`2026-01-02T03:04:05.006Z ${text}\n`);
});

test('both forms of the console event read the same', () => {
  const message = { level: 2, message: 'late', line: 4, sourceId: 'a.js' };
  expect(readConsoleMessage({}, 2, 'late', 4, 'a.js')).toEqual(message);
  const event = { level: 'warning', message: 'late', lineNumber: 4, sourceId: 'a.js' };
  expect(readConsoleMessage(event)).toEqual(message);
});

test('lines are appended in order, and a file over the limit is moved aside first', async () => {
  const folder = newFolder();
  const path = join(folder, 'quorvex-renderer.log');
  writeFileSync(path, '');
  writeFileSync(`${path}.1`, 'older');
  truncateSync(path, MAX_LOG_BYTES);
  init(folder);
  const write = (message: string) => appendRendererLog({ level: 1, message, line: 0, sourceId: '' });

  write('fills up');
  for (let index = 0; index < 50; index++) write(`line ${index}`);
  await vi.waitFor(() => expect(readFileSync(path).includes('line 49')).toBe(true));
  const numbers = readFileSync(path, 'utf8').match(/(?<=line )\d+/g);
  expect(numbers).toEqual(Array.from({ length: 50 }, (_, index) => `${index}`));
  expect(readFileSync(`${path}.1`).includes('fills up')).toBe(true);
  expect(existsSync(`${path}.2`)).toBe(false);
});

test('keys that an earlier version logged are gone after the next start', async () => {
  const folder = newFolder();
  const paths = ['quorvex-renderer.log', 'quorvex-renderer.log.1'].map((name) => join(folder, name));
  for (const path of paths) writeFileSync(path, `[error] 503 (qvx_${'1'.repeat(40)}:0)\n`);
  init(folder);
  appendRendererLog({ level: 1, message: 'new', line: 0, sourceId: '' });
  await vi.waitFor(() => expect(readFileSync(paths[0] ?? '', 'utf8')).toContain('new'));
  for (const path of paths) expect(readFileSync(path, 'utf8')).toMatch(/^\[error\] 503 \(\[redacted\]:0\)\n/);
});

test('a diagnostic keeps only what has the right type', () => {
  expect(normalizeDiagnostic({ kind: 7, message: 'm', line: '12', column: 3, extra: 1 })).toEqual({
    kind: 'unknown',
    message: 'm',
    source: '',
    line: '',
    column: 3,
    stack: '',
  });
  expect(normalizeDiagnostic(undefined).kind).toBe('unknown');
});
