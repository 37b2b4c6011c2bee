/** The page's console, errors and warnings in the form in which the framework reports them. */
import type { Protocol } from 'devtools-protocol';

export interface PageLogLine {
  level: 'debug' | 'info' | 'warning' | 'error';
  message: string;
  lineNumber: number;
  sourceId: string;
}

function describeValue({
  type,
  value,
  description,
  unserializableValue,
}: Protocol.Runtime.RemoteObject): string {
  if (type === 'string') return String(value);
  return description ?? unserializableValue ?? String(value);
}

const CONSOLE_LEVELS: Readonly<Record<string, PageLogLine['level']>> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

export function describeConsoleCall(call: Protocol.Runtime.ConsoleAPICalledEvent): PageLogLine {
  const place = call.stackTrace?.callFrames[0];
  return {
    level: CONSOLE_LEVELS[call.type] ?? 'info',
    message: call.args.map(describeValue).join(' '),
    lineNumber: (place?.lineNumber ?? -1) + 1,
    sourceId: place?.url ?? '',
  };
}

export function describeException({ exceptionDetails }: Protocol.Runtime.ExceptionThrownEvent): PageLogLine {
  const { text, exception, lineNumber, url } = exceptionDetails;
  const message = exception ? `${text} ${describeValue(exception)}` : text;
  return { level: 'error', message, lineNumber: lineNumber + 1, sourceId: url ?? '' };
}

const LOG_LEVELS = { verbose: 'debug', info: 'info', warning: 'warning', error: 'error' } as const;

export function describeLogEntry({ level, text, lineNumber, url }: Protocol.Log.LogEntry): PageLogLine {
  return { level: LOG_LEVELS[level], message: text, lineNumber: (lineNumber ?? -1) + 1, sourceId: url ?? '' };
}
