/** Reports errors that nothing caught to the host, so that a failure of the page leaves a trace outside it. */
import type { RendererDiagnostic } from '../core/bridge.ts';
import { asRecord, readText } from '../core/outside-values.ts';
import { shellBridge } from '../core/platform.ts';

/** Called once, before anything else of the page runs. */
export function installGlobalRendererDiagnostics(): void {
  window.addEventListener('error', (event) => report(() => describeError(event)));
  window.addEventListener('unhandledrejection', (event) => report(() => describeRejection(event.reason)));
}

/** Ignores its own failures: a report about a failed report would never end. */
async function report(describe: () => RendererDiagnostic): Promise<void> {
  try {
    await shellBridge()?.logRendererDiagnostic?.(describe());
  } catch {}
}

type UncaughtError = Pick<ErrorEvent, 'message' | 'filename' | 'lineno' | 'colno' | 'error'>;

export function describeError(event: UncaughtError): RendererDiagnostic {
  return {
    kind: 'error',
    message: event.message || 'Unknown renderer error',
    source: event.filename || '',
    line: event.lineno || 0,
    column: event.colno || 0,
    stack: textField(event.error, 'stack'),
  };
}

export function describeRejection(reason: unknown): RendererDiagnostic {
  return {
    kind: 'unhandledrejection',
    message: textField(reason, 'message') || String(reason ?? '') || 'Unknown rejection',
    source: '',
    line: 0,
    column: 0,
    stack: textField(reason, 'stack'),
  };
}

/** Anything can be thrown: the field's text, or nothing. */
function textField(value: unknown, name: 'message' | 'stack'): string {
  return readText(asRecord(value)[name]);
}
