/** Where each document of the store lies, for the helper, which is asked by name, and for the host, by path. */
import { isRecord, readText } from '../../core/outside-values.ts';

export type ChatTarget = { kind: 'chat'; project_id: string; chat_id: string };

/** A document as the helper's storage API names it. */
export type StorageTarget = { kind: 'manifest' } | { kind: 'settings' } | ChatTarget;

export function readChatTarget(value: unknown): ChatTarget | null {
  if (!isRecord(value)) return null;
  return { kind: 'chat', project_id: readText(value.project_id), chat_id: readText(value.chat_id) };
}

/** An id as one name of a file or folder. */
const nameOf = (id: string): string => encodeURIComponent(id || 'unknown');

export class StorePaths {
  readonly manifest: string;
  /** The host's copy of the manifest. The helper's backups are earlier versions, which lack the newest chat. */
  readonly manifestTwin: string;
  /** The single file in which early versions kept everything. */
  readonly legacy: string;
  /** What a page couldn't enter into the manifest, or delete. */
  readonly unlisted: string;

  constructor(private readonly userData: string) {
    this.manifest = `${userData}/projects/manifest.json`;
    this.manifestTwin = `${this.manifest}.twin`;
    this.legacy = `${userData}/projects.json`;
    this.unlisted = `${userData}/projects/unlisted.json`;
  }

  chat(projectId: string, chatId: string): string {
    return `${this.userData}/projects/${nameOf(projectId)}/chats/${nameOf(chatId)}.json`;
  }

  /** Undefined for the settings, which only the helper keeps. */
  of(target: StorageTarget): string | undefined {
    if (target.kind === 'settings') return undefined;
    return target.kind === 'manifest' ? this.manifest : this.chat(target.project_id, target.chat_id);
  }
}
