import type { HostDialog, HostDialogParent, HostMessageBoxOptions } from '../platform/host-platform.ts';
import { errorMessage } from '../src/js/core/errors.ts';
import { asRecord, readText } from '../src/js/core/outside-values.ts';
import { requestText } from './system/request.ts';
import { openExternal } from './window/open-external.ts';

let dialog: HostDialog;
let releasesUrl = '';
let siteUrl = '';
let mainWindow: HostDialogParent | null = null;

export function init(options: { dialog: HostDialog; releasesUrl: string; siteUrl: string }): void {
  ({ dialog, releasesUrl, siteUrl } = options);
}

/** Later dialogs belong to this window. */
export function setMainWindow(window: HostDialogParent): void {
  mainWindow = window;
}

/** 1 when `a` is newer, -1 when `b` is, 0 when they are the same version. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [left = [], right = []] = [a, b].map((version) =>
    version.split('.').map((part) => Number(/^\d+/.exec(part)?.[0] ?? 0)),
  );
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}

interface Release {
  version: string;
  notes: string;
}

async function fetchRelease(): Promise<Release> {
  const texts = { status: (status: number) => `HTTP ${status}` };
  const answer = await requestText(`${releasesUrl}/desktop-version.json`, { texts });
  const { version, notes } = asRecord(JSON.parse(answer));
  if (typeof version !== 'string') throw new Error('The release host names no version');
  return { version, notes: readText(notes) };
}

/** Offers the download page when a newer version exists. A failure is only logged. */
export async function checkAppUpdate(installed: string): Promise<void> {
  try {
    const { version, notes } = await fetchRelease();
    console.log(`App version check: current=${installed}, latest=${version}`);
    if (compareVersions(version, installed) !== 1) return;

    const options: HostMessageBoxOptions = {
      type: 'info',
      title: 'Update Available',
      message: `Quorvex Studio ${version} is available`,
      detail: notes || `You are running version ${installed}. Would you like to download the update?`,
      buttons: ['Download Update', 'Later'],
      defaultId: 0,
      cancelId: 1,
    };
    const parent = mainWindow && !mainWindow.isDestroyed() ? mainWindow : null;
    const { response } = await (parent
      ? dialog.showMessageBox(parent, options)
      : dialog.showMessageBox(options));
    if (response === 0) await openExternal(`${siteUrl}/download`);
  } catch (error) {
    console.error('App update check failed:', errorMessage(error));
  }
}
