/** Before the window closes or the helper is stopped, the page saves what it still holds. Nobody is asked. */
import type { HostEndEvent, HostWindow } from '../../platform/host-platform.ts';
import { withTimeout } from '../../src/js/core/with-timeout.ts';
import { pendingFileWork } from './page-files.ts';
import { hasPage, tellPage } from './tell-page.ts';

/** A page that hangs must not keep the application from ending. */
const SAVE_LIMIT_MS = 3000;

const saves = new WeakMap<HostWindow, Promise<void> | 'over'>();
let endWait = () => {};
let hasWaitedForFiles = false;

/** The page's answer. */
export function confirmSaveBeforeExit(): void {
  endWait();
}

export function askPageToSave(window: HostWindow): void {
  tellPage(window, 'save-before-exit', undefined);
}

async function letPageSave(window: HostWindow): Promise<void> {
  const answer = new Promise<void>((resolve) => {
    endWait = resolve;
    window.on('closed', resolve);
  });
  askPageToSave(window);
  await withTimeout(answer, SAVE_LIMIT_MS);
  saves.set(window, 'over');
}

/** True when it has put the end off; `endAgain` then runs once the page has had its time. */
export function holdUntilSaved(
  window: HostWindow | null,
  event: HostEndEvent,
  endAgain: () => void,
): boolean {
  if (!window || !hasPage(window)) return false;
  const save = saves.get(window) ?? letPageSave(window);
  if (save === 'over') return false;
  saves.set(window, save);
  event.preventDefault();
  void save.then(endAgain);
  return true;
}

/** A page that went without having saved has left its changes with the host's files. */
export async function whenHandedOverFilesAreWritten(): Promise<void> {
  const work = pendingFileWork();
  if (work) await withTimeout(work, SAVE_LIMIT_MS);
}

/** Holds the end back as `holdUntilSaved` does, until those files are written. */
export function holdUntilWritten(event: HostEndEvent, endAgain: () => void): boolean {
  if (hasWaitedForFiles || !pendingFileWork()) return false;
  event.preventDefault();
  void whenHandedOverFilesAreWritten().then(() => {
    hasWaitedForFiles = true;
    endAgain();
  });
  return true;
}
