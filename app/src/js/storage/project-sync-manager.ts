/*
 * Connects the hub's project tree with its storage: it opens the tree at start, writes changes
 * back and fills in single chats when they are needed. `loadWithSync` comes first, because it
 * creates the durable store if the host offers a data path; otherwise local storage is used. Ids
 * of changed chats gather in one set. `saveToLocal` adds the open and running chats and asks the
 * save queue, which calls back into `flush` to write the tree with that set. If the store still
 * doesn't know its tree after a flush, the tree is opened again and joined with the page's.
 */
import type {
  ChatCommitDescriptor,
  ChatCommitMetadata,
  ChatCommitOverrides,
  HelperSettings,
  ProjectSyncManagerApi,
} from '../core/hub/chats.ts';
import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';
import type { Chat } from '../core/records.ts';
import { getRaw, KEYS, set } from '../core/storage.ts';
import { createHelperStorageAdapter } from '../helper-storage-adapter.ts';
import { buildChatCommitMetadata, buildChatSyncDescriptor } from './chat-commits.ts';
import { DurableStore } from './durable-store.ts';
import { loadFromLocalStorage, saveToLocalStorage } from './legacy-trees.ts';
import { adoptProjectKeys } from './project-keys.ts';
import { createDefaultProject, type TreeContext } from './project-tree.ts';
import { SaveQueue } from './save-queue.ts';
import { StorageClient } from './storage-client.ts';
import { StorePaths } from './store-paths.ts';

/**
 * Gives null when the limit passes first. The work isn't cancelled: it runs on and its side
 * effects still happen, which is how a slow tree can join later. A failure within the limit
 * reaches the caller.
 */
async function atMost<T>(work: Promise<T>, limitMs: number): Promise<T | null> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), limitMs);
  });
  return Promise.race([work, limit]).finally(() => clearTimeout(timer));
}

/** Keeps the page's projects and chats in the durable store. */
export class ProjectSyncManager implements ProjectSyncManagerApi {
  /** Start-up goes on without the stored projects after this time; they join the others when the helper gives them. */
  startWaitMs = 8000;

  /** Null without a host that keeps files: local storage is all there is then. */
  private durable: DurableStore | null = null;
  private locallyDirtyChatIds = new Set<string>();
  /**
   * The opening under way, if there is one; callers in the meantime share it instead of adopting
   * the tree twice.
   */
  private opening: Promise<void> | null = null;
  private readonly saves: SaveQueue;

  constructor(private readonly hub: Hub) {
    this.saves = new SaveQueue({
      // Looked up at each call, since `durable` is still null when the queue is built.
      lastFlushLargestChatChars: () => this.durable?.lastFlushLargestChatChars ?? 0,
      // The tree always has its built-in project; without it, start-up hasn't put the loaded tree in place.
      isReady: () => hub.projects.length > 0,
      flush: () => this.flush(),
      onChange: () => hub.messageRenderer.renderStorageSaveStatus(),
    });
  }

  get localSaveFailureCount(): number {
    return this.saves.failureCount;
  }

  get saveToStorageInProgress(): boolean {
    return this.saves.isSaving;
  }

  // ---- start-up

  async initFilesystem(): Promise<void> {
    const bridge = shellBridge();
    const userData = await bridge?.getUserDataPath?.();
    if (!bridge || !userData) {
      console.warn('[STORAGE] Shell bridge is missing; using local storage');
      // `durable` stays null here, and that alone sends loading and saving to local storage.
      return;
    }
    const paths = new StorePaths(userData);
    const client = new StorageClient(createHelperStorageAdapter({ bridge }), bridge, paths);
    this.durable = new DurableStore(client, bridge, paths, this.treeContext(paths));
    console.log('[STORAGE] Using split filesystem storage:', paths.manifest);
  }

  async loadWithSync(): Promise<void> {
    await this.initFilesystem();
    console.log('[SYNC] loadProjectsWithSync: Loading from filesystem...');
    if (this.durable) {
      await atMost(this.openTree(this.durable), this.startWaitMs);
      if (this.hub._projects.length === 0) this.hub._projects = [createDefaultProject()];
    } else {
      this.hub._projects = loadFromLocalStorage(this.treeContext(null)).projects;
      adoptProjectKeys(this.hub._projects, this.hub.secrets);
    }
  }

  /** Brings the stored tree into the page's: at start, and when someone else has written it since. */
  private openTree(durable: DurableStore): Promise<void> {
    this.opening ??= this.readAndAdoptTree(durable).finally(() => {
      this.opening = null;
    });
    return this.opening;
  }

  private async readAndAdoptTree(durable: DurableStore): Promise<void> {
    const { hub } = this;
    // Read before the first wait, because the restore at start may clear the key while the tree is
    // still being read.
    const lastChatId = hub.projects.length === 0 && getRaw(KEYS.activeChat);
    const tree = await durable.readTree();
    // Adopting must not change the tree under a running save. Nothing below waits again, so the
    // check for lateness and the adoption happen in one go.
    await this.saves.idle();

    // Decided only now: if the read takes 9 seconds, start-up has gone on after 8 with a default
    // project, and the stored tree has to join that one.
    const isLate = hub.projects.length > 0;
    const projects = durable.adopt(tree, isLate ? hub.projects : hub._projects);
    adoptProjectKeys(projects, hub.secrets);
    // Asks for no save, unlike the two branches below, so adopting this tree doesn't itself lead
    // to writing over the damaged manifest.
    if (tree.damagedManifest !== undefined && tree.source !== 'store') {
      console.error('[STORAGE][RECOVERY] Refusing to overwrite an unquarantined corrupt manifest');
    } else if (tree.source === 'file' || tree.source === 'local-storage') {
      console.log(`[STORAGE] Migrating ${projects.length} projects to split storage...`);
      this.saveToLocal();
    } else if (isLate) {
      // The joined tree can hold projects made while the page waited, which the store doesn't have
      // yet.
      this.saveToLocal();
    }
    if (!isLate) {
      hub._projects = projects;
      return;
    }
    hub.projects = projects;
    // A chat that has been opened in the meantime keeps its place.
    if (lastChatId && !hub.store.get('activeChatId')) {
      // The restore at start didn't find the chat and forgot it.
      set(KEYS.activeChat, lastChatId);
      hub.scheduleActiveChatRestore();
    }
  }

  private treeContext(paths: StorePaths | null): TreeContext {
    return {
      paths,
      // A function, so provider and model are those selected at the time of the call, not at
      // start-up.
      selection: () => ({
        provider: this.hub.modelProvider ?? 'claude',
        model: this.hub.selectedModel ?? '',
      }),
      markDirty: (chatId) => this.markChatLocallyDirty(chatId),
    };
  }

  // ---- saving

  markChatLocallyDirty(chatId: string): void {
    if (chatId) this.locallyDirtyChatIds.add(chatId);
  }

  /** Asks for a save. The open chat and those with a running turn count as changed, whatever the caller did. */
  saveToLocal(): void {
    const { store } = this.hub;
    this.markChatLocallyDirty(store.get('activeChatId') ?? '');
    for (const chatId of store.get('processingChatIds')) this.markChatLocallyDirty(chatId);
    this.saves.request();
  }

  async retryLocalSave(): Promise<void> {
    if (!(await this.saves.saveNow())) throw new Error('Some changes could not be saved');
  }

  /**
   * Gives true for a committed save, false for one that wasn't, and null when only local storage
   * was written.
   */
  private async flush(): Promise<boolean | null> {
    const { durable, hub } = this;
    if (!durable) {
      saveToLocalStorage(hub.projects);
      return null;
    }
    // Marks made from now on belong to the next save.
    const dirtyChatIds = this.locallyDirtyChatIds;
    this.locallyDirtyChatIds = new Set();
    let committed = false;
    try {
      const result = await durable.save(hub.projects, dirtyChatIds);
      committed = result.committed;
      const failures = result.failedChatIds.length;
      if (failures > 0) {
        console.warn(`[STORAGE] Flush committed with ${failures} failed chat write(s); will retry`);
      }
    } catch (error) {
      console.error('[STORAGE] Filesystem write error:', error);
      // Keeps a copy in local storage; `committed` is still false, so the marks also go back for
      // the next save.
      saveToLocalStorage(hub.projects);
    }
    // Adds to the new set rather than replacing it: if a and b were being saved and c was marked
    // meanwhile, all three are now marked.
    if (!committed) for (const chatId of dirtyChatIds) this.markChatLocallyDirty(chatId);
    // Not awaited, because the opening itself waits for the queue to be idle and this flush is
    // part of a save.
    if (!durable.treeIsKnown) void this.openTree(durable);
    return committed;
  }

  // ---- chats

  async ensureChatLoaded(chat: Chat, projectId: string): Promise<boolean> {
    // A chat without a storage state is already complete in memory.
    if (!chat._storageState) return true;
    const outcome = (await this.durable?.loadChat(chat, projectId)) ?? 'unreadable';
    // Only marks the chat; the change is written with the next save that something asks for.
    if (outcome === 'loaded-and-changed') this.markChatLocallyDirty(chat.id);
    if (outcome === 'deleted') {
      // The reference goes from the store and the chat from the hub before the save is requested,
      // so that the save writes a tree without it.
      this.durable?.removeDeletedChatReference(projectId, chat.id);
      this.hub.store.removeChat(chat.id);
      this.saveToLocal();
    }
    return outcome === 'loaded' || outcome === 'loaded-and-changed';
  }

  buildChatCommitMetadata(chatId: string, overrides?: ChatCommitOverrides): ChatCommitMetadata | null {
    return buildChatCommitMetadata(this.hub, chatId, overrides);
  }

  buildChatSyncDescriptor(
    chatId: string,
    overrides?: ChatCommitOverrides,
  ): Promise<ChatCommitDescriptor | null> {
    return buildChatSyncDescriptor(this.hub, chatId, overrides);
  }

  // ---- the settings that outlive the page's local storage

  /** Start-up waits for them, so a helper that doesn't answer counts as unavailable soon. */
  async loadHelperSettings(): Promise<HelperSettings | null> {
    // Null can mean that there is no durable store or that the time ran out.
    return this.durable && atMost(this.durable.loadSettings(), this.startWaitMs);
  }

  async saveHelperSettings(settings: HelperSettings): Promise<boolean | null> {
    return this.durable?.saveSettings(settings) ?? null;
  }
}
