/** The user's projects and chats as they are kept on disk, and what the page knows of that. */
import type { HelperSettings } from '../../core/contracts/chats.ts';
import { delay } from '../../core/delay.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, Project } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { handOverSnapshot, writeStorageSnapshot } from './flush.ts';
import { encodeJson } from './json-writer.ts';
import { EMPTY_STORE, type IsRemoved, type KnownStore, storeOfTree } from './known-store.ts';
import { deleteLegacyProjectsFile, forgetLocalStorageTree, withoutAccountKeys } from './legacy-trees.ts';
import { fillChat, type LoadedChat } from './load-chat.ts';
import { type LoadedTree, loadFromStorage } from './load-tree.ts';
import { mergeStoredTree } from './merge-tree.ts';
import { serializeManifest, type TreeContext } from './project-tree.ts';
import { storedRecord } from './serialize-chat.ts';
import { type HostFiles, type StorageClient, UNAVAILABLE } from './storage-client.ts';
import type { ChatTarget, StorePaths } from './store-paths.ts';
import { type Unlisted, UnlistedNote } from './unlisted.ts';

const FIRST_READ_PAUSE_MS = 250;
const LONGEST_READ_PAUSE_MS = 10_000;
/** How often the tree is noted beside a save that the helper holds. */
const NOTE_PAUSE_MS = 1000;

export class DurableStore {
  lastFlushLargestChatChars = 0;
  /** Until the stored manifest has been read and merged, nothing replaces it. */
  treeIsKnown = false;
  /** The page has seconds left, and nothing else that it does with them matters. */
  isClosing = false;

  private known: KnownStore = EMPTY_STORE;
  /** The store was damaged and hasn't been written anew since. */
  private storageRecoveryPending = false;
  private storageRecoveryObserved = false;
  private damagedManifest: string | undefined;
  private localStorageIsSource = false;
  /** Paths of the chats that an earlier version's tree brought. It counts until all of them are in the store. */
  private migrating: ReadonlySet<string> = new Set();
  private legacyFileIsGone = false;
  private readonly unlisted: UnlistedNote;

  constructor(
    private readonly client: StorageClient,
    private readonly files: HostFiles,
    private readonly paths: StorePaths,
    private readonly context: TreeContext,
    private readonly isRemoved: IsRemoved,
  ) {
    this.unlisted = new UnlistedNote(files, paths);
  }

  /** Takes up what the page before has left undone. Only the host is waited for, never the helper. */
  async open(): Promise<Unlisted | null> {
    const left = await this.unlisted.read(this.context);
    if (left) {
      this.known = { ...this.known, projectIds: left.knownProjectIds };
      this.expectFiles(left.projects, left.removed);
    }
    return left;
  }

  /** Notes that these chats may have a file from now on, which their removal must not leave behind. */
  private expectFiles(projects: readonly Project[], others: readonly ChatTarget[] = []): void {
    const chats = new Map([
      ...storeOfTree(projects, this.paths).persistedChatFiles,
      ...this.known.persistedChatFiles,
    ]);
    for (const target of others)
      chats.set(this.paths.chat(target.project_id, target.chat_id), { persistedChatTarget: target });
    this.known = { ...this.known, persistedChatFiles: chats };
  }

  private hasListed(projects: readonly Project[]): boolean {
    const { known } = this;
    const chats = storeOfTree(projects, this.paths).persistedChatFiles.keys();
    return (
      projects.every(({ id }) => known.projectIds.has(id)) &&
      [...chats].every((path) => known.persistedChatFiles.has(path))
    );
  }

  /**
   * Leaves what was just made to the host, as a crash may come before the next save: the list, and the chat's file, of
   * which nobody can have another version.
   */
  keepNew(projects: readonly Project[], chat?: Chat): void {
    void this.noteUnlisted(projects);
    const project = chat && findProjectOfChat(projects, chat);
    // The host logs what fails.
    if (project)
      void this.files.writeFile?.(this.paths.chat(project.id, chat.id), JSON.stringify(storedRecord(chat)));
  }

  private noteUnlisted(projects: readonly Project[] | null): Promise<void> {
    const targets = [...this.known.persistedChatFiles.values()].map(
      ({ persistedChatTarget }) => persistedChatTarget,
    );
    // A chat that is only named here would stand in the way of the whole one in the earlier version's tree.
    const noted = projects?.map((project) => ({
      ...project,
      chats: project.chats.filter(({ id }) => !this.awaitsMigration(this.paths.chat(project.id, id))),
    }));
    return this.unlisted.write(
      noted ?? null,
      this.known.projectIds,
      targets.filter(({ chat_id }) => this.isRemoved(chat_id)),
    );
  }

  /** Reads the stored tree, however long the helper keeps the page waiting. */
  async readTree(onUnreadable: () => void): Promise<LoadedTree> {
    const { client, files, paths, context } = this;
    for (let pause = FIRST_READ_PAUSE_MS; ; pause = Math.min(2 * pause, LONGEST_READ_PAUSE_MS)) {
      const tree = await loadFromStorage({ client, files, paths, context });
      if (tree) return tree;
      // A single failure is tried again before anyone hears of it.
      if (pause > FIRST_READ_PAUSE_MS) onUnreadable();
      await delay(pause);
    }
  }

  /** The page's projects together with the stored ones. */
  adopt(tree: LoadedTree, current: readonly Project[]): Project[] {
    const projects = mergeStoredTree(current, tree.projects, this.known, this.isRemoved);
    this.forgetUnlistedChats(projects);
    if (tree.source === 'store') {
      const stored = storeOfTree(tree.projects, this.paths);
      this.known = {
        projectIds: new Set([...stored.projectIds, ...this.known.projectIds]),
        persistedChatFiles: new Map([...stored.persistedChatFiles, ...this.known.persistedChatFiles]),
        persistedManifestJson: null,
      };
    }
    if (tree.source === 'file' || tree.source === 'local-storage')
      this.beginMigration(tree.projects, projects);
    this.localStorageIsSource ||= tree.source === 'local-storage';
    this.damagedManifest = tree.damagedManifest;
    this.storageRecoveryPending ||= tree.recovered;
    this.storageRecoveryObserved ||= tree.recovered;
    this.treeIsKnown = true;
    return projects;
  }

  /** The next page may have to read the same tree again, and then this one's changes of its projects are the newer ones. */
  private beginMigration(old: readonly Project[], merged: readonly Project[]): void {
    const { persistedChatFiles: chats, projectIds } = storeOfTree(old, this.paths);
    // Chats that aren't loaded are in the store, as the page before has noted.
    const loaded = merged.map((project) => ({
      ...project,
      chats: project.chats.filter((chat) => !isUnwritableChat(chat)),
    }));
    const paths = [...storeOfTree(loaded, this.paths).persistedChatFiles.keys()];
    this.migrating = new Set(paths.filter((path) => chats.has(path)));
    // The old chats count as known, so that the note names those that the user removes.
    this.expectFiles(old);
    this.known = { ...this.known, projectIds: new Set([...projectIds, ...this.known.projectIds]) };
  }

  /** Whether only the earlier version's tree is sure to hold a chat. */
  private awaitsMigration(path: string, chats = this.known.persistedChatFiles): boolean {
    return this.migrating.has(path) && chats.get(path)?.persistedChatHash === undefined;
  }

  /** No list has these chats any more, so nothing brings them back. Their files stay. */
  private forgetUnlistedChats(projects: readonly Project[]): void {
    const listed = storeOfTree(projects, this.paths).persistedChatFiles;
    const chats = [...this.known.persistedChatFiles].filter(
      ([path, { persistedChatTarget }]) => listed.has(path) || this.isRemoved(persistedChatTarget.chat_id),
    );
    this.known = { ...this.known, persistedChatFiles: new Map(chats) };
  }

  /** True once everything is in the store. The tree of by then is asked for again while the save takes long. */
  async save(getProjects: () => readonly Project[], dirtyChatIds: ReadonlySet<string>): Promise<boolean> {
    const { treeIsKnown } = this;
    const projects = getProjects();
    const isListed = this.hasListed(projects);
    this.expectFiles(projects);
    // The next page takes the note for newer than the manifest, so it mustn't be older.
    if (!isListed) void this.noteUnlisted(projects);
    // A helper that hangs is often ended together with everything else.
    const noting = setInterval(() => void this.noteUnlisted(getProjects()), NOTE_PAUSE_MS);
    const result = await writeStorageSnapshot(this.client, this.paths, {
      projects,
      dirtyChatIds,
      everything: this.storageRecoveryPending,
      mayDelete: !this.storageRecoveryPending,
      known: this.known,
      isRemoved: this.isRemoved,
      isUrgent: () => this.isClosing,
      mayReplaceManifest: async (chats) =>
        treeIsKnown &&
        ![...chats.keys()].some((path) => this.awaitsMigration(path, chats)) &&
        this.quarantineCorruptManifest(),
    }).finally(() => clearInterval(noting));
    const { persistedManifestJson: manifest } = result.known;
    const isNewManifest = manifest !== this.known.persistedManifestJson;
    this.known = result.known;
    this.lastFlushLargestChatChars = result.lastFlushLargestChatChars;
    if (result.manifestIsStale) this.treeIsKnown = false;
    const current = getProjects();
    // More may have been made since the save began.
    await this.noteUnlisted(manifest !== null && this.hasListed(current) ? null : current);
    if (manifest !== null && isNewManifest) await this.writeTwin(manifest);
    if (result.committed) await this.cleanUp();
    return result.committed;
  }

  /** A save without a single pause, and without a word on how it went. */
  handOver(projects: readonly Project[], dirtyChatIds: ReadonlySet<string>): void {
    this.expectFiles(projects);
    const { known, isRemoved } = this;
    const mayDelete = !this.storageRecoveryPending;
    const isMigrated = ![...storeOfTree(projects, this.paths).persistedChatFiles.keys()].some((path) =>
      this.awaitsMigration(path),
    );
    const request = { projects, dirtyChatIds, known, isRemoved, mayDelete };
    const isListed = handOverSnapshot(
      this.client,
      this.paths,
      request,
      this.treeIsKnown && this.damagedManifest === undefined && isMigrated,
    );
    // The host deletes no backups, and a first commit that is on its way may make the file anew.
    void this.noteUnlisted(isListed ? null : projects);
    if (isListed) void this.writeTwin(serializeManifest(projects, this.paths));
  }

  /** The host logs what fails. */
  private async writeTwin(manifest: string): Promise<void> {
    await this.files.writeFile?.(this.paths.manifestTwin, manifest);
  }

  async loadChat(chat: Chat, projectId: string): Promise<LoadedChat> {
    const read = await this.client.readStorageFile({
      kind: 'chat',
      project_id: projectId,
      chat_id: chat.id,
    });
    return fillChat(chat, read, this.paths.chat(projectId, chat.id), this.context.selection());
  }

  /** The helper has deleted the chat already, so no save needs to. */
  removeDeletedChatReference(projectId: string, chatId: string): void {
    const chats = new Map(this.known.persistedChatFiles);
    chats.delete(this.paths.chat(projectId, chatId));
    this.known = { ...this.known, persistedChatFiles: chats, persistedManifestJson: null };
  }

  async loadSettings(): Promise<HelperSettings | null> {
    const read = await this.client.readStorageFile({ kind: 'settings' });
    if (read.state === 'found') return { ...read.content, isBackup: read.recovered };
    return read.state === 'missing' ? {} : null;
  }

  /** Null when the helper, who alone keeps the settings, is out of play. */
  async saveSettings({ storageRevision, ...settings }: HelperSettings): Promise<boolean | null> {
    const json = encodeJson(JSON.stringify(settings));
    const write = () => this.client.commitWithRecovery({ kind: 'settings' }, json);
    let result = await write();
    // Nobody else writes them: the newer revision is a commit of ours whose answer was lost.
    if (!result.success && result.code === 'STORAGE_STALE_REVISION') result = await write();
    return result === UNAVAILABLE ? null : result.success;
  }

  /** False when a damaged manifest couldn't be copied and so must stay in its place. */
  private async quarantineCorruptManifest(): Promise<boolean> {
    if (this.damagedManifest === undefined) return true;
    const copy = this.paths.manifest.replace(/manifest\.json$/, `manifest.corrupt-${Date.now()}.json`);
    const written = await this.files.writeFile?.(copy, withoutAccountKeys(this.damagedManifest));
    if (!written?.success) {
      console.error('[STORAGE][RECOVERY] Failed to quarantine corrupt manifest:', written?.error);
      return false;
    }
    console.error('[STORAGE][RECOVERY] Quarantined corrupt manifest:', copy);
    this.damagedManifest = undefined;
    return true;
  }

  /** Called once everything is in the store: what earlier versions and failures have left can go. */
  private async cleanUp(): Promise<void> {
    this.legacyFileIsGone ||= await deleteLegacyProjectsFile(this.files, this.paths.legacy);
    if (this.localStorageIsSource) forgetLocalStorageTree();
    this.localStorageIsSource = false;
    this.migrating = new Set();
    this.storageRecoveryPending = false;
    if (!this.storageRecoveryObserved) void this.client.requestStorageSweep();
  }
}
