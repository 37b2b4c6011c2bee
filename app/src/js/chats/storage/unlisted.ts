/**
 * A note, kept by the host beside the manifest, of what a page has left undone. Nobody can list the store's folders, so
 * without it the next page would never learn of a chat that the manifest lacks, or of a deleted one whose file is left.
 */
import { readList, readRecord, readText } from '../../core/outside-values.ts';
import type { Project } from '../../core/records.ts';
import { normalizeProjectsForRuntime, serializeManifest, type TreeContext } from './project-tree.ts';
import type { HostFiles } from './storage-client.ts';
import { type ChatTarget, readChatTarget, type StorePaths } from './store-paths.ts';

export interface Unlisted {
  /** The page's tree, when the manifest hasn't taken it. */
  projects: Project[];
  /** Projects whose stored form the page knew, so that its own is the newer one. */
  knownProjectIds: ReadonlySet<string>;
  removed: ChatTarget[];
}

export class UnlistedNote {
  /** The note's text; null without a note. Undefined until it has been read, and so long nothing replaces it. */
  private text: string | null | undefined;

  constructor(
    private readonly files: HostFiles,
    private readonly paths: StorePaths,
  ) {}

  async read(context: TreeContext): Promise<Unlisted | null> {
    // The host logs what fails.
    const file = await this.files.readFile?.(this.paths.unlisted);
    if (!file?.success) {
      if (file?.notFound) this.text = null;
      return null;
    }
    this.text = file.content;
    const { projects, knownProjectIds, removed } = readRecord(file.content) ?? {};
    return {
      projects: Array.isArray(projects) ? normalizeProjectsForRuntime(projects, context) : [],
      knownProjectIds: new Set(readList(knownProjectIds).map(readText)),
      removed: readList(removed)
        .map(readChatTarget)
        .filter((target) => target !== null),
    };
  }

  /** Asks the host before its first pause, so a page that is going can use it too. */
  async write(
    projects: readonly Project[] | null,
    knownProjectIds: ReadonlySet<string>,
    removed: readonly ChatTarget[],
  ): Promise<void> {
    const { files, paths } = this;
    const tree = projects && {
      ...JSON.parse(serializeManifest(projects, paths)),
      knownProjectIds: [...knownProjectIds],
    };
    const text = tree || removed.length > 0 ? JSON.stringify({ ...tree, removed }) : null;
    if (this.text === undefined || this.text === text) return;
    this.text = text;
    const result = await (text
      ? files.writeFile?.(paths.unlisted, text)
      : files.deleteFile?.(paths.unlisted));
    // No note has this text, so the next save tries again.
    if (!result?.success) this.text = '';
  }
}
