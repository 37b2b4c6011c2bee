/** The scripts of a synced folder, where a folder with an `init` file is itself the script. */
import { shellBridge } from '../../core/platform.ts';

export interface FoundFile {
  text: string | null;
  isExecutable?: boolean;
}

const INIT_FILE = /[^\\/]+[\\/]init\.[^\\/]*$/;

/** Null when it can't be told what stands there, or when what holds the script has gone: it has moved, then. */
export async function readSyncedFile(path: string): Promise<FoundFile | null> {
  const bridge = shellBridge();
  const read = await bridge?.readFile?.(path);
  if (!bridge || !read) return null;
  // A file that isn't UTF-8 would lose its letters when it is written again.
  if (read.success)
    return read.isUtf8 === false ? null : { text: read.content, isExecutable: read.isExecutable };
  const holder = path.replace(INIT_FILE, '').replace(/[^\\/]*$/, '');
  const isThere = read.notFound && ((await bridge.isDirectory?.(holder)) ?? true);
  return isThere ? { text: null } : null;
}

/** Whether the file's folder stands for a script that is also known as a file, and so goes when it is empty. */
export function standsForScript(path: string, others: readonly string[]): boolean {
  const folder = INIT_FILE.test(path) && path.replace(/[\\/][^\\/]*$/, '');
  return folder !== false && others.some((other) => other.startsWith(`${folder}.`));
}
