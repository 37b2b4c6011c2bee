import type {
  ChatCommitDescriptor,
  ChatCommitMetadata,
  ChatCommitOverrides,
  HelperSettings,
  ProjectSyncManagerApi,
} from '../../core/contracts/chats.ts';
import { delay } from '../../core/delay.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import type { Chat, Project } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { withTimeout } from '../../core/with-timeout.ts';
import { createHelperStorageAdapter } from '../../link/helper-storage-adapter.ts';
import { bringKeyIntoForce, showWorkingFolder } from '../projects/active-project.ts';
import { buildChatCommitMetadata, buildChatSyncDescriptor } from './chat-commits.ts';
import { DurableStore } from './durable-store.ts';
import { loadFromLocalStorage, saveToLocalStorage } from './legacy-trees.ts';
import type { LoadedChat } from './load-chat.ts';
import { type LoadProblem, showLoadNotice, showRestoredChat } from './load-notice.ts';
import type { LoadedTree } from './load-tree.ts';
import { markRenamedChats } from './merge-tree.ts';
import { adoptProjectKeys } from './project-keys.ts';
import { createDefaultProject, type TreeContext } from './project-tree.ts';
import { SaveQueue } from './save-queue.ts';
import { StorageClient } from './storage-client.ts';
import { StorePaths } from './store-paths.ts';

const EXIT_RETRY_PAUSE_MS = 250;
/** Half of the time that the host gives. */
const EXIT_PATIENCE_MS = 1500;

function endsInTime(work: Promise<void>): Promise<boolean | undefined> {
  const ended = work.then(() => true);
  return withTimeout(ended, EXIT_PATIENCE_MS);
}

/** Keeps the page's projects and chats in the durable store. */
export class ProjectSyncManager implements ProjectSyncManagerApi {
  /** Start-up goes on without the stored projects after this time; they join the others when the helper gives them. */
  startWaitMs = 8000;

  /** Null without a host that keeps files: local storage is all there is then. */
  private durable: DurableStore | null = null;
  /**
   * Until the stored tree is in the page's store, that holds at most what the user has made during start-up, and
   * nothing is saved.
   */
  private treeIsInStore = false;
  private announceSeeded = () => {};
  private readonly seeded = new Promise<void>((resolve) => {
    this.announceSeeded = resolve;
  });
  private loadProblem: LoadProblem | null = null;
  private locallyDirtyChatIds = new Set<string>();
  /** Changed chats that the running save has taken over. */
  private savingChatIds: ReadonlySet<string> = new Set();
  private opening: Promise<void> | null = null;
  private readonly hydratingChats = new Map<string, Promise<LoadedChat>>();
  private readonly saves: SaveQueue;

  constructor(
    private readonly hub: Hub,
    private readonly showProblem = showLoadNotice,
    private readonly showRestored = showRestoredChat,
  ) {
    this.saves = new SaveQueue({
      lastFlushLargestChatChars: () => this.durable?.lastFlushLargestChatChars ?? 0,
      isReady: () => this.treeIsInStore,
      flush: () => this.flush(),
      renderLocalSaveStatus: () => hub.messageRenderer.renderStorageSaveStatus(),
    });
  }

  get treeIsKnown(): boolean {
    return this.treeIsInStore && (this.durable?.treeIsKnown ?? true);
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
    bridge?.onSaveBeforeExit?.(
      () =>
        void Promise.all([this.saveBeforeExit(), endsInTime(this.endRuns())]).finally(() =>
          bridge.confirmSaveBeforeExit?.(),
        ),
    );
    const userData = await bridge?.getUserDataPath?.();
    if (!bridge || !userData) {
      console.warn('[STORAGE] Shell bridge is missing; using local storage');
      return;
    }
    const paths = new StorePaths(userData);
    const client = new StorageClient(createHelperStorageAdapter({ bridge }), bridge, paths);
    const isRemoved = (chatId: string) => this.hub.store.chatLifetime(chatId).aborted;
    this.durable = new DurableStore(client, bridge, paths, this.treeContext(), isRemoved);
    console.log('[STORAGE] Using split filesystem storage:', paths.manifest);
  }

  async loadWithSync(): Promise<void> {
    await this.initFilesystem();
    console.log('[SYNC] loadProjectsWithSync: Loading from filesystem...');
    if (this.durable) {
      await this.takeUpUnlisted(this.durable);
      await withTimeout(this.openTree(this.durable), this.startWaitMs);
      if (this.durable.treeIsKnown) return;
      if (this.hub._projects.length === 0) this.hub._projects = [createDefaultProject()];
      adoptProjectKeys(this.hub._projects, this.hub.secrets);
      this.setLoadProblem('unreadable');
    } else {
      this.hub._projects = loadFromLocalStorage(this.treeContext()).projects;
      adoptProjectKeys(this.hub._projects, this.hub.secrets);
    }
  }

  /** The stored tree is merged into these projects as into any that the page holds before it. */
  private async takeUpUnlisted(durable: DurableStore): Promise<void> {
    const { hub } = this;
    const left = await durable.open();
    if (!left) return;
    for (const { chat_id } of left.removed) hub.store.endChatLifetime(chat_id);
    adoptProjectKeys(left.projects, hub.secrets);
    hub._projects = left.projects;
    this.saveToLocal();
  }

  seedStore(): void {
    const { hub } = this;
    const madeMeanwhile = hub.projects;
    this.treeIsInStore = true;
    hub.projects = [...hub._projects, ...madeMeanwhile];
    hub._projects = [];
    this.announceSeeded();
  }

  whenSeeded(): Promise<void> {
    return this.seeded;
  }

  /** Brings the stored tree into the page's: at start, and when someone else has written it since. */
  private openTree(durable: DurableStore): Promise<void> {
    this.opening ??= this.readAndAdoptTree(durable)
      // Until the tree is read, the next saves ask for it again and leave it as it is.
      .catch((error: unknown) => console.error('[STORAGE] Failed to load the stored projects:', error))
      .finally(() => {
        this.opening = null;
      });
    return this.opening;
  }

  private async readAndAdoptTree(durable: DurableStore): Promise<void> {
    const { hub } = this;
    const isStart = !this.treeIsInStore;
    const tree = await durable.readTree(() => isStart && this.setLoadProblem('unreadable'));
    await this.saves.idle();
    if (isStart || this.loadProblem === 'unreadable')
      this.setLoadProblem(tree.recovered && tree.source === 'nothing' ? 'damaged' : null);

    const keyBefore = hub.getEffectiveApiKey();
    const isLate = this.treeIsInStore;
    const current = isLate ? hub.projects : hub._projects;
    if (isStart) markRenamedChats(current, tree.projects);
    const projects = durable.adopt(tree, current);
    const hasNewKeys = adoptProjectKeys(projects, hub.secrets);
    if (isLate) hub.projects = projects;
    else hub._projects = projects;
    if (isLate || hasNewKeys || this.mayMigrate(tree)) this.saveToLocal();
    if (isLate && isStart) this.finishStart(keyBefore);
  }

  private setLoadProblem(problem: LoadProblem | null): void {
    if (problem === this.loadProblem) return;
    this.loadProblem = problem;
    this.showProblem(problem);
  }

  private mayMigrate({ source, projects, damagedManifest }: LoadedTree): boolean {
    if (source !== 'file' && source !== 'local-storage') return false;
    if (damagedManifest !== undefined) {
      // The damaged manifest is copied when the user's first change is saved.
      console.error('[STORAGE][RECOVERY] Refusing to overwrite an unquarantined corrupt manifest');
      return false;
    }
    if (source === 'file') console.log('[STORAGE] Migrating legacy projects.json to split storage...');
    else console.log(`[STORAGE] Migrating ${projects.length} projects from local storage...`);
    return true;
  }

  /** Start-up went on without the stored projects; this is what it does with them. */
  private finishStart(keyBefore: string): void {
    const { hub } = this;
    showWorkingFolder(hub);
    if (hub.getEffectiveApiKey() !== keyBefore) bringKeyIntoForce(hub);
    hub.scheduleActiveChatRestore();
    void hub.chatSync.flushPendingWork();
  }

  private treeContext(): TreeContext {
    return {
      selection: () => ({
        provider: this.hub.modelProvider ?? 'claude',
        model: this.hub.selectedModel ?? '',
      }),
      markDirty: (chatId) => this.markChatDirty(chatId),
    };
  }

  // ---- saving

  markChatDirty(chatId: string): void {
    this.markChatLocallyDirty(chatId);
    this.saveToLocal();
  }

  private markChatLocallyDirty(chatId: string | null): void {
    if (chatId) this.locallyDirtyChatIds.add(chatId);
  }

  /** Asks for a save. The open chat and those with a running turn count as changed, whatever the caller did. */
  saveToLocal(): void {
    const { store } = this.hub;
    this.markChatLocallyDirty(store.get('activeChatId'));
    for (const chatId of store.get('processingChatIds')) this.markChatLocallyDirty(chatId);
    this.saves.request();
  }

  async retryLocalSave(): Promise<void> {
    if (!(await this.saves.saveNow())) throw new Error('Some changes could not be saved');
  }

  flushLocalSave(): Promise<void> {
    return this.saves.saveAll();
  }

  whenSaved(): Promise<void> {
    return this.saves.whenSaved();
  }

  retryFailedSave(): void {
    // A save that still runs may be about to fail for the same reason.
    if (this.saves.failureCount > 0 || this.saves.isSaving) void this.saves.saveNow();
  }

  hurrySave(): void {
    if (this.saves.isPending) void this.saves.saveNow();
  }

  handOverUnsaved(): void {
    const { hub } = this;
    hub.statusManager.flushBlenderPreviews();
    if (!this.saves.isPending) return;
    const dirtyChatIds = new Set([...this.locallyDirtyChatIds, ...this.savingChatIds]);
    this.durable?.handOver(this.allProjects, dirtyChatIds);
  }

  keepNew(chat?: Chat): void {
    this.durable?.keepNew(this.allProjects, chat);
  }

  /** With those that start-up has yet to put into the page's store. */
  private get allProjects(): readonly Project[] {
    const { projects, _projects } = this.hub;
    return this.treeIsInStore ? projects : [..._projects, ...projects];
  }

  /** Nobody but this page tells the dashboard what becomes of its prompts. */
  private async endRuns(): Promise<void> {
    await this.hub.remotePrompts.endRuns();
  }

  private async saveBeforeExit(): Promise<void> {
    this.hub.statusManager.flushBlenderPreviews();
    if (this.hub.promptStashDirtyFlag) this.hub.savePromptStash();
    if (!this.saves.isPending) return;
    if (this.durable) this.durable.isClosing = true;
    // Each save has its own time: for a large chat the helper is the quicker way, as long as it gets on.
    const isSaved = (await endsInTime(this.saves.idle())) && (await endsInTime(this.saveUntilDone()));
    // When the application quits, the host may be gone before the page unloads.
    if (!isSaved) this.handOverUnsaved();
    // The end of the system's session can be called off.
    if (this.durable) this.durable.isClosing = false;
  }

  private async saveUntilDone(): Promise<void> {
    await this.seeded;
    // A Ctrl-C in the host's terminal has ended the helper too, which is back in a moment.
    for (;;) {
      await this.saves.saveAll();
      if (this.saves.failureCount === 0) return;
      await delay(EXIT_RETRY_PAUSE_MS);
    }
  }

  private async flush(): Promise<boolean | null> {
    const { durable, hub } = this;
    if (!durable) {
      saveToLocalStorage(hub.projects);
      return null;
    }
    // Marks made from now on belong to the next save.
    const dirtyChatIds = this.locallyDirtyChatIds;
    this.locallyDirtyChatIds = new Set();
    this.savingChatIds = dirtyChatIds;
    let committed = false;
    try {
      committed = await durable.save(() => hub.projects, dirtyChatIds);
    } catch (error) {
      console.error('[STORAGE] Filesystem write error:', error);
      saveToLocalStorage(hub.projects);
    }
    this.savingChatIds = new Set();
    if (!committed) for (const chatId of dirtyChatIds) this.markChatLocallyDirty(chatId);
    if (!durable.treeIsKnown) void this.openTree(durable);
    return committed;
  }

  // ---- chats

  async ensureChatLoaded(chat: Chat, projectId: string): Promise<boolean> {
    if (!isUnwritableChat(chat)) return true;
    if (this.durable) await this.loadChat(this.durable, chat, projectId);
    return !isUnwritableChat(chat);
  }

  /** One read for each file, however many ask for the chat. */
  private loadChat(durable: DurableStore, chat: Chat, projectId: string): Promise<LoadedChat> {
    const running = this.hydratingChats.get(chat.id);
    if (running) return running;
    const load = this.readChat(durable, chat, projectId).finally(() => this.hydratingChats.delete(chat.id));
    this.hydratingChats.set(chat.id, load);
    return load;
  }

  private async readChat(durable: DurableStore, chat: Chat, projectId: string): Promise<LoadedChat> {
    const outcome = await durable.loadChat(chat, projectId);
    if (!isUnwritableChat(chat)) this.hub.takeBackPrompts(chat);
    if (outcome === 'loaded-and-changed' || outcome === 'restored') this.markChatDirty(chat.id);
    if (outcome === 'restored') this.showRestored(chat.title);
    if (outcome === 'deleted') {
      durable.removeDeletedChatReference(projectId, chat.id);
      this.hub.store.removeChat(chat.id);
      this.saveToLocal();
    }
    return outcome;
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
    return (this.durable && (await withTimeout(this.durable.loadSettings(), this.startWaitMs))) ?? null;
  }

  async saveHelperSettings(settings: HelperSettings): Promise<boolean | null> {
    return this.durable?.saveSettings(settings) ?? null;
  }
}
