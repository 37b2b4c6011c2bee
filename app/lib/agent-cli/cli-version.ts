import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage, isMissingPath } from '../../src/js/core/errors.ts';
import { asRecord } from '../../src/js/core/outside-values.ts';
import { replaceFile } from '../system/replace-file.ts';

const VERSION_FILE = 'version.json';

/** The version that the last install recorded in the CLI's folder. */
export async function readInstalledVersion(folder: string, cliName: string): Promise<string | null> {
  try {
    const { version } = asRecord(JSON.parse(await readFile(join(folder, VERSION_FILE), 'utf8')));
    return typeof version === 'string' ? version : null;
  } catch (error) {
    if (!isMissingPath(error)) console.log(`Error reading ${cliName} version file:`, errorMessage(error));
    return null;
  }
}

/** Comes last in an install: the helper takes the record as the word that all before it is in place. */
export function saveVersionInfo(folder: string, record: object): Promise<void> {
  return replaceFile(join(folder, VERSION_FILE), JSON.stringify(record));
}
