import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * The full path of a program on the search path. Given a bare name, the system may take one from the working folder:
 * Windows always looks there first, the others when the search path has a relative entry.
 */
export function findProgram(name: string, searchPath = process.env.PATH ?? ''): string | null {
  // Windows allows quotes around an entry.
  const folders = searchPath.split(delimiter).map((folder) => folder.replace(/^"(.*)"$/, '$1'));
  return (
    folders
      .filter(isAbsolute)
      .map((folder) => join(folder, name))
      .find(isProgram) ?? null
  );
}
