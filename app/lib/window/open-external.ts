import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { HostShell } from '../../platform/host-platform.ts';

let shell: HostShell;

export function init(options: { shell: HostShell }): void {
  shell = options.shell;
}

export function isWebAddress(address: string): boolean {
  return URL.canParse(address) && /^https?:$/.test(new URL(address).protocol);
}

/** On macOS a program is a folder, which "opening" would start. */
async function isBundle(folder: string): Promise<boolean> {
  if (process.platform !== 'darwin') return false;
  if (/\.app\/*$/i.test(folder)) return true;
  return stat(join(folder, 'Contents')).then(
    (contents) => contents.isDirectory(),
    () => false,
  );
}

/**
 * Opens a web address in the browser and a folder in the file manager. A file or program is only shown in its folder.
 * Everything else is refused.
 */
export async function openExternal(address: unknown): Promise<void> {
  if (typeof address !== 'string' || !URL.canParse(address)) throw new Error('Not a valid address');
  const url = new URL(address);
  if (isWebAddress(address)) return shell.openExternal(url.href);
  if (url.protocol !== 'file:') throw new Error(`Addresses with "${url.protocol}" are not opened`);
  // Looking at such a path would already log in at that host.
  if (url.hostname) throw new Error('Files of another computer are not opened');

  const path = fileURLToPath(url);
  const entry = await stat(path).catch(() => null);
  if (!entry) throw new Error(`Nothing exists at ${path}`);
  if (!entry.isDirectory() || (await isBundle(path))) return shell.showItemInFolder(path);
  const failure = await shell.openPath(path);
  if (failure) throw new Error(failure);
}
