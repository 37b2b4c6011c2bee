/**
 * The durable store: each document one JSON file, at the path where the page writes it itself when it can't reach us.
 * Beside a file lie its earlier versions (`.backups/`), the mark of its deletion (`.deleted`), damaged versions moved
 * aside (`.corrupt-…`) and, until the page has asked for the recovery, the mark that blocks it (`.corrupt-pending`).
 */
import { copyFile, link, mkdir, readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { exists, replaceFile } from '../shared/files.ts';
import {
  asNumber,
  asText,
  errorCode,
  errorMessage,
  type Fields,
  isRecord,
  parseJson,
} from '../shared/values.ts';

const BACKUPS_KEPT = 10;

type Document = { state: 'missing' } | { state: 'valid'; content: Fields; revision: number };

interface Backup {
  path: string;
  content: Fields;
}

const backupsOf = (path: string) => `${path}.backups`;
const tombstoneOf = (path: string) => `${path}.deleted`;
const blockOf = (path: string) => `${path}.corrupt-pending`;

function revisionOf(content: Fields): number {
  return asNumber(content.storageRevision, 0);
}

/** Null for a file that holds no document, undefined when there is none. */
async function readDocument(path: string): Promise<Fields | null | undefined> {
  try {
    const value = parseJson(await readFile(path, 'utf8'));
    return isRecord(value) ? value : null;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

let lastStamp = 0;

/** Sorts by time, also within one millisecond. */
function nextStamp(): string {
  lastStamp = Math.max(Date.now(), lastStamp + 1);
  return String(lastStamp);
}

/** Newest first. */
async function listBackups(path: string): Promise<string[]> {
  const names = await readdir(backupsOf(path)).catch(() => []);
  return names
    .filter((name) => /^\d+\.json$/.test(name))
    .sort()
    .reverse()
    .map((name) => join(backupsOf(path), name));
}

async function newestValidBackup(path: string): Promise<Backup | null> {
  for (const backup of await listBackups(path)) {
    const content = await readDocument(backup);
    if (content) return { path: backup, content };
  }
  return null;
}

/** Keeps the present version without a moment in which the document itself is missing. */
async function keepBackup(path: string): Promise<void> {
  await mkdir(backupsOf(path), { recursive: true });
  const backup = join(backupsOf(path), `${nextStamp()}.json`);
  await link(path, backup).catch(() => copyFile(path, backup));
  const outdated = (await listBackups(path)).slice(BACKUPS_KEPT);
  await Promise.all(outdated.map((old) => rm(old, { force: true })));
}

/**
 * What stands at the path now. A damaged file is moved aside and blocks the document until the page asks for its
 * recovery; a valid one, which the page may have written itself meanwhile, ends the block.
 */
async function openDocument(path: string): Promise<Document> {
  const content = await readDocument(path);
  if (content === null) {
    const aside = `${path}.corrupt-${nextStamp()}`;
    await replaceFile(blockOf(path), aside);
    await rename(path, aside);
  }
  if (!content) return { state: 'missing' };
  await rm(blockOf(path), { force: true });
  return { state: 'valid', content, revision: revisionOf(content) };
}

const refusal = (code: string, fields: Fields = {}): Fields => ({
  success: false,
  code,
  error: `Refused: ${code}`,
  ...fields,
});

export class DocumentStore {
  readonly #userData: string;
  /** The last operation on each file: one after the other, or two commits could both see the same revision. */
  readonly #queues = new Map<string, Promise<unknown>>();

  constructor(userData: string) {
    this.#userData = userData;
  }

  load(target: unknown): Promise<Fields> {
    return this.#run(target, async (path) => {
      if (await exists(tombstoneOf(path))) {
        return { success: false, status: 'missing', revision: 0, deleted: true };
      }
      const document = await openDocument(path);
      if (document.state === 'valid') {
        return { success: true, content: document.content, revision: document.revision };
      }
      const aside = await readFile(blockOf(path), 'utf8').catch(() => null);
      if (aside === null) return { success: false, status: 'missing', revision: 0 };

      const backup = await newestValidBackup(path);
      if (!backup) {
        const error = 'The file is damaged and has no backup.';
        return { success: false, status: 'corrupt', code: 'STORAGE_CORRUPT', error, quarantine: aside };
      }
      const { content } = backup;
      return {
        success: true,
        content,
        revision: revisionOf(content),
        recovered: true,
        backup: backup.path,
        quarantine: aside,
      };
    });
  }

  commit(target: unknown, content: unknown, expectedRevision: unknown): Promise<Fields> {
    return this.#run(target, async (path) => {
      if (await exists(tombstoneOf(path))) return refusal('STORAGE_DELETED');
      const document = await openDocument(path);
      if (document.state === 'missing' && (await exists(blockOf(path)))) {
        return refusal('STORAGE_RECOVERY_REQUIRED');
      }

      const revision = document.state === 'valid' ? document.revision : 0;
      if (expectedRevision !== revision) return refusal('STORAGE_STALE_REVISION', { revision });
      if (!isRecord(content) || content.storageRevision !== revision + 1)
        return refusal('STORAGE_BAD_REQUEST');

      if (document.state === 'valid') await keepBackup(path);
      await replaceFile(path, JSON.stringify(content));
      return { success: true, revision: revision + 1 };
    });
  }

  /** Puts the newest valid backup in place of a missing document, and ends the block also when there is none. */
  recover(target: unknown): Promise<Fields> {
    return this.#run(target, async (path) => {
      if (await exists(tombstoneOf(path))) return refusal('STORAGE_DELETED');
      const document = await openDocument(path);
      if (document.state === 'valid') return { success: true, revision: document.revision };
      const backup = await newestValidBackup(path);
      if (backup) await replaceFile(path, JSON.stringify(backup.content));
      await rm(blockOf(path), { force: true });
      return backup ? { success: true, revision: revisionOf(backup.content) } : { success: true };
    });
  }

  delete(target: unknown): Promise<Fields> {
    return this.#run(target, async (path) => {
      if (!isRecord(target) || target.kind !== 'chat') return refusal('STORAGE_BAD_REQUEST');
      await this.#bury(path);
      return { success: true };
    });
  }

  listBackups(target: unknown): Promise<Fields> {
    return this.#run(target, async (path) => ({ success: true, backups: await listBackups(path) }));
  }

  /** Clears the backups of chats that are gone, unless anything still waits for its recovery. */
  async sweep(): Promise<Fields> {
    const manifestPath = join(this.#userData, 'projects', 'manifest.json');
    const manifest = await readDocument(manifestPath);
    if (!manifest) return { success: true, skipped: 'no valid manifest' };
    const names = await readdir(dirname(manifestPath), { recursive: true });
    if (names.some((name) => name.endsWith('.corrupt-pending')))
      return { success: true, skipped: 'recovering' };

    const listed = new Set(chatIdsOf(manifest).map((id) => `${encodeURIComponent(id)}.json`));
    const orphans: string[] = [];
    for (const name of names) {
      if (!/[\\/]chats[\\/][^\\/]+\.json\.backups$/.test(name)) continue;
      const path = join(dirname(manifestPath), name.slice(0, -'.backups'.length));
      if (!listed.has(basename(path)) && !(await exists(path))) orphans.push(path);
    }
    await Promise.all(orphans.map((path) => this.#inOrder(path, () => this.#bury(path))));
    return { success: true, swept: orphans.length };
  }

  /** The mark comes first: a crash in between must not bring the chat back. */
  async #bury(path: string): Promise<void> {
    await replaceFile(tombstoneOf(path), new Date().toISOString());
    await Promise.all([
      rm(path, { force: true }),
      rm(backupsOf(path), { recursive: true, force: true }),
      rm(blockOf(path), { force: true }),
    ]);
  }

  #pathOf(target: unknown): string | null {
    if (!isRecord(target)) return null;
    if (target.kind === 'manifest') return join(this.#userData, 'projects', 'manifest.json');
    if (target.kind === 'settings') return join(this.#userData, 'durable-settings.json');
    if (target.kind !== 'chat') return null;
    const ids = [target.project_id, target.chat_id].map((id) => asText(id) || 'unknown');
    // As one URI component an id is one name, but for these two.
    if (ids.some((id) => id === '.' || id === '..' || /\p{Surrogate}/u.test(id))) return null;
    const [project = '', chat = ''] = ids.map(encodeURIComponent);
    return join(this.#userData, 'projects', project, 'chats', `${chat}.json`);
  }

  async #run(target: unknown, operation: (path: string) => Promise<Fields>): Promise<Fields> {
    const path = this.#pathOf(target);
    if (!path) return refusal('STORAGE_BAD_REQUEST');
    try {
      return await this.#inOrder(path, () => operation(path));
    } catch (error) {
      return { success: false, status: 'corrupt', code: 'STORAGE_IO', error: errorMessage(error) };
    }
  }

  async #inOrder<T>(path: string, operation: () => Promise<T>): Promise<T> {
    const before = this.#queues.get(path) ?? Promise.resolve();
    const run = before.then(operation, operation);
    this.#queues.set(path, run);
    try {
      return await run;
    } finally {
      if (this.#queues.get(path) === run) this.#queues.delete(path);
    }
  }
}

function chatIdsOf(manifest: Fields): string[] {
  const projects = Array.isArray(manifest.projects) ? manifest.projects : [];
  return projects.flatMap((project: unknown) => {
    const chats = isRecord(project) ? (project.chatRefs ?? project.chats) : [];
    return Array.isArray(chats) ? chats.map((chat: unknown) => (isRecord(chat) ? asText(chat.id) : '')) : [];
  });
}
