/** The page's store without a page: what it uses of the hub, and a host that keeps files. */
import { deleteFile, readFile, writeFile } from '../app/lib/page-files.ts';
import type { Hub } from '../app/src/js/core/hub.ts';
import type { Chat, Project } from '../app/src/js/core/records.ts';
import { StateStore } from '../app/src/js/state-store.ts';
import { ProjectSyncManager } from '../app/src/js/storage/project-sync-manager.ts';

export interface StorePageOptions {
  userData: string;
  helperPort: number;
  secrets?: Map<string, string>;
  startWaitMs?: number;
}

export class StorePage {
  readonly store = new StateStore();
  readonly manager: ProjectSyncManager;
  readonly secrets: Map<string, string>;
  private readonly hub: Hub;

  private constructor({ userData, helperPort, secrets = new Map(), startWaitMs }: StorePageOptions) {
    Object.assign(globalThis, {
      shellBridge: {
        getUserDataPath: async () => userData,
        getWsUrl: async () => `ws://localhost:${helperPort}/ws`,
        readFile,
        writeFile,
        deleteFile,
      },
    });
    this.secrets = secrets;
    const { store } = this;
    const hub = {
      store,
      _projects: [] as Project[],
      get projects() {
        return store.get('projects');
      },
      set projects(projects) {
        store.setProjects(projects);
      },
      modelProvider: 'codex',
      selectedModel: 'gpt-6.1-sol',
      secrets: {
        persistent: true,
        get: (name: string) => secrets.get(name) ?? '',
        set: (name: string, value: string) => secrets.set(name, value),
      },
      messageRenderer: { renderStorageSaveStatus() {} },
      scheduleActiveChatRestore() {},
    };
    this.hub = hub as unknown as Hub;
    this.manager = new ProjectSyncManager(this.hub);
    if (startWaitMs !== undefined) this.manager.startWaitMs = startWaitMs;
  }

  static async open(options: StorePageOptions): Promise<StorePage> {
    const page = new StorePage(options);
    await page.manager.loadWithSync();
    page.store.setProjects(page.hub._projects);
    return page;
  }

  get projects(): Project[] {
    return this.store.get('projects');
  }

  /** Its record, read from its file when need be. */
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
