/** What the Rojo server has written, across its starts and stops. The view is the only copy. */
import { byId, el } from '../../ui/dom.ts';
import { pinToEnd } from '../../ui/pin-to-end.ts';

const MAX_LOG_ENTRIES = 1000;

const view = () => byId('rojo-logs-content');

export function appendToLog(type: string, message: string): void {
  const log = view();
  // The text of an empty log is the only one that stands in no entry.
  if (log.childElementCount === 0) log.replaceChildren();
  log.append(
    el(
      'span',
      {},
      el('span', { class: 'log-time' }, `[${new Date().toLocaleTimeString()}] `),
      el('span', { class: type === 'stderr' ? 'log-stderr' : 'log-stdout' }, message),
    ),
  );
  if (log.childElementCount > MAX_LOG_ENTRIES) log.firstElementChild?.remove();
  updateLogsDisplay();
}

export function clearLog(): void {
  view().replaceChildren();
  updateLogsDisplay();
}

export function updateLogsDisplay(): void {
  const log = view();
  if (log.childElementCount === 0) log.textContent = 'No logs yet. Start the Rojo server to see output.';
  else pinToEnd(log);
}
