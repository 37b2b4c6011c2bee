/** The page's store without a page: what it uses of the hub, and a host that keeps files. */
import {
  deleteFile,
  isDirectory,
  pendingFileWork,
  readFile,
  writeFile,
} from '../app/lib/window/page-files.ts';
import { ProjectSyncManager } from '../app/src/js/chats/storage/project-sync-manager.ts';
import type { Chat, Project } from '../app/src/js/core/records.ts';
import { createTestHub, type TestHub } from '../app/src/js/testing/test-hub.ts';

export interface StorePageOptions {
  userData: string;
  helperPort: number;
  secrets?: Map<string, string>;
  startWaitMs?: number;
}

export class StorePage {
  readonly manager: ProjectSyncManager;
  readonly secrets: Map<string, string>;
  readonly hub: TestHub;
  /** What the user is told of chats that don't show. */
  problem: string | null = null;
  /** Titles of the chats of which the user is told that they come from a backup. */
  readonly restored: string[] = [];
  private readonly bridge: object;

  private constructor({ userData, helperPort, secrets = new Map(), startWaitMs }: StorePageOptions) {
    this.bridge = {
      getUserDataPath: async () => userData,
      getWsUrl: async () => `ws://localhost:${helperPort}/ws`,
      readFile,
      writeFile,
      deleteFile,
      isDirectory,
    };
    Object.assign(globalThis, { shellBridge: this.bridge });
    this.secrets = secrets;
    this.hub = createTestHub({ chats: [] });
    // The projects as start-up finds them.
    this.store.set('projects', []);
    this.hub.updateProjectDirDisplay = () => {};
    this.hub.scheduleActiveChatRestore = () => {};
    this.hub.secrets = {
      persistent: true,
      get: (name) => secrets.get(name) ?? '',
      set: (name, value) => void secrets.set(name, value),
    };
    this.manager = new ProjectSyncManager(
      this.hub,
      (problem) => {
        this.problem = problem;
      },
      (title) => void this.restored.push(title),
    );
    if (startWaitMs !== undefined) this.manager.startWaitMs = startWaitMs;
  }

  /** Start-up has read the tree, and has yet to put it into the store. */
  static async starting(options: StorePageOptions): Promise<StorePage> {
    const page = new StorePage(options);
    await page.manager.loadWithSync();
    return page;
  }

  static async open(options: StorePageOptions): Promise<StorePage> {
    const page = await StorePage.starting(options);
    page.manager.seedStore();
    return page;
  }

  /** Nothing more of this page reaches the host or the helper. What is on its way arrives. */
  async end(): Promise<void> {
    const never = () => new Promise(() => {});
    Object.assign(this.bridge, { getWsUrl: never, readFile: never, writeFile: never, deleteFile: never });
    await pendingFileWork();
  }

  get store(): TestHub['store'] {
    return this.hub.store;
  }

  get projects(): Project[] {
    return this.hub.projects;
  }

  /** The chat's record, read from its file when need be. */
  async chat(id: string): Promise<Chat> {
    const project = this.projects.find(({ chats }) => chats.some((chat) => chat.id === id));
    const chat = this.store.getChatById(id);
    if (!project || !chat) throw new Error(`There is no chat ${id}`);
    await this.manager.ensureChatLoaded(chat, project.id);
    return chat;
  }

  /** True once everything is in the store. */
  async save(): Promise<boolean> {
    while (this.manager.saveToStorageInProgress) await new Promise((resolve) => setTimeout(resolve, 5));
    return this.manager.retryLocalSave().then(
      () => true,
      () => false,
    );
  }
}
