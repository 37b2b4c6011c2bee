/** Studio uploads every mesh by itself, which can take minutes: the import's row says what it does and for how long. */
import type { BlenderImportProgress } from '../../core/contracts/timeline.ts';
import { el } from '../../ui/dom.ts';

export const BLENDER_IMPORT_LABEL = 'Importing from Blender';

const TICK_MS = 1000;

interface ProgressLine {
  element: HTMLElement;
  text: HTMLElement;
  bar: HTMLElement;
  fill: HTMLElement;
  timer: ReturnType<typeof setInterval>;
}

const lines = new WeakMap<HTMLElement, ProgressLine>();

export function isBlenderImportLabel(label: unknown): boolean {
  return typeof label === 'string' && label.trim() === BLENDER_IMPORT_LABEL;
}

/** 0:00, 1:01, 60:00. */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

export function importStartedAt(row: HTMLElement): number {
  return Number(row.dataset.importStartedAt) || 0;
}

/** The row may still be off the page: it is placed long before the first tick. */
export function startBlenderImportProgress(row: HTMLElement, now = Date.now()): void {
  if (lines.has(row)) return;
  row.dataset.importStartedAt ??= String(Number(row.dataset.startTime) || now);
  const text = el('span', { class: 'blender-import-text' }, 'Sending to Studio…');
  const time = el('span', { class: 'blender-import-time' });
  const fill = el('i');
  const bar = el(
    'div',
    { class: 'progress hidden', attrs: { role: 'progressbar', 'aria-label': BLENDER_IMPORT_LABEL } },
    fill,
  );
  const element = el('div', { class: 'status-import-progress' }, text, time, bar);
  const paintTime = () => {
    time.textContent = formatElapsed(Date.now() - importStartedAt(row));
  };
  const timer = setInterval(() => {
    if (row.isConnected && row.classList.contains('status-active')) paintTime();
    else stopBlenderImportProgress(row);
  }, TICK_MS);
  paintTime();
  row.append(element);
  lines.set(row, { element, text, bar, fill, timer });
}

/** What a report leaves out stays as it was. */
export function updateBlenderImportProgress(
  row: HTMLElement,
  { text, done, total }: BlenderImportProgress,
): void {
  startBlenderImportProgress(row);
  const line = lines.get(row);
  if (!line) return;
  if (text.trim()) line.text.textContent = `${text.trim()}…`;
  if (total <= 0) return;
  const percent = Math.min(100, Math.max(0, (done / total) * 100)).toFixed(1);
  line.bar.classList.remove('hidden');
  line.bar.ariaValueNow = percent;
  line.fill.style.width = `${percent}%`;
}

export function stopBlenderImportProgress(row: HTMLElement): void {
  const line = lines.get(row);
  if (!line) return;
  clearInterval(line.timer);
  line.element.remove();
  lines.delete(row);
}

/** A row that was drawn from the timeline has only the first word for its label, and is known by its line. */
export function findActiveBlenderImportRow(container: HTMLElement | null): HTMLElement | null {
  const rows = [...(container?.querySelectorAll<HTMLElement>('.message-status.status-active') ?? [])];
  return rows.findLast((row) => isBlenderImportLabel(row.dataset.label) || lines.has(row)) ?? null;
}
