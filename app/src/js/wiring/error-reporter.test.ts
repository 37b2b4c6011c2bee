import { afterEach, expect, test, vi } from 'vitest';
import { describeError, describeRejection, installGlobalRendererDiagnostics } from './error-reporter.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['plain text', 'plain text', ''],
  [undefined, 'Unknown rejection', ''],
  ['', 'Unknown rejection', ''],
  [Object.assign(new Error(''), { stack: 'at a' }), 'Error', 'at a'],
  [{ message: 'refused', code: 7 }, 'refused', ''],
])('a promise rejected with %j', (reason, message, stack) => {
  expect(describeRejection(reason)).toEqual({
    kind: 'unhandledrejection',
    message,
    source: '',
    line: 0,
    column: 0,
    stack,
  });
});

test('an error tells where it happened', () => {
  const error = Object.assign(new Error('no door'), { stack: 'at open' });
  const event = {
    message: 'no door',
    filename: 'page.js',
    lineno: 3,
    colno: 9,
    error,
  };
  expect(describeError(event)).toEqual({
    kind: 'error',
    message: 'no door',
    source: 'page.js',
    line: 3,
    column: 9,
    stack: 'at open',
  });
});

// An unhandled rejection here would fail the run.
test('a failing report is not reported', async () => {
  const page = new EventTarget();
  const logRendererDiagnostic = vi.fn(async () => {
    throw new Error('host gone');
  });
  vi.stubGlobal('window', page);
  vi.stubGlobal('shellBridge', { logRendererDiagnostic });
  installGlobalRendererDiagnostics();
  page.dispatchEvent(Object.assign(new Event('error'), { message: 'first' }));
  await new Promise((resolve) => setTimeout(resolve));
  expect(logRendererDiagnostic).toHaveBeenCalledWith(expect.objectContaining({ message: 'first' }));
});
