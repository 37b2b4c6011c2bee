import type { ProjectManagerApi } from './core/hub/chats.ts';
import type { Hub } from './core/hub.ts';
import { shellBridge } from './core/platform.ts';
import type { Chat, Project, TimelineItem } from './core/records.ts';
import { activateProject } from './project-manager/activate-project.ts';
import { createProject, projectNameFromFolder } from './project-manager/create-project.ts';
import { getSortedChats } from './project-manager/project-list.ts';
import { ProjectUI } from './project-manager/project-ui.ts';
import { ProjectSyncManager } from './storage/project-sync-manager.ts';

/** The projects, and the one door to their durable store. */
export class ProjectManager implements ProjectManagerApi {
  readonly syncManager: ProjectSyncManager;
  _configureDirProjectId: string | null = null;

  private readonly ui: ProjectUI;

  constructor(private readonly hub: Hub) {
    this.syncManager = new ProjectSyncManager(hub);
    this.ui = new ProjectUI(hub);
  }

  // ---- questions

  getActive(): Project | null {
    const { projects, activeProjectId } = this.hub;
    return projects.find(({ id }) => id === activeProjectId) ?? projects[0] ?? null;
  }

  /** The account key in force: the active project's own, else the account's. */
  getEffectiveApiKey(): string {
    return this.getActive()?.apiKey || this.hub.apiKey;
  }

  findChatById(chatId: string): Chat | null {
    return this.hub.store.getChatById(chatId);
  }

  // ---- the sidebar's list

  renderList(): void {
    this.ui.renderList();
  }

  getSortedChats(chats: Chat[]): Chat[] {
    return getSortedChats(chats);
  }

  // ---- the durable store

  loadWithSync(): Promise<void> {
    return this.syncManager.loadWithSync();
  }

  save(): void {
    this.syncManager.saveToLocal();
  }

  ensureChatLoaded(chat: Chat, projectId: string): Promise<boolean> {
    return this.syncManager.ensureChatLoaded(chat, projectId);
  }

  queueMessage(chatId: string, _item: TimelineItem): void {
    this.syncManager.markChatLocallyDirty(chatId);
  }

  queueTruncate(chatId: string, _timelineIndex: number): void {
    this.syncManager.markChatLocallyDirty(chatId);
  }

  queueTitleUpdate(chatId: string, _title: string): void {
    this.syncManager.markChatLocallyDirty(chatId);
  }

  markChatForFullUpdate(chatId: string): void {
    if (this.findChatById(chatId)) this.syncManager.markChatLocallyDirty(chatId);
  }

  markChatCreated(chatId: string): void {
    this.syncManager.markChatLocallyDirty(chatId);
  }

  markChatDeleted(chat: Chat, _projectId: string): void {
    this.syncManager.markChatLocallyDirty(chat.id);
  }

  /** Every save writes the whole tree's list anew, so a project needs no mark. */
  markProjectDirty(_projectId: string): void {}

  /** Nothing is changed outside this page, so there is nothing to ask for. */
  startPolling(): void {}

  // ---- projects

  create(): void {
    if (this.hub.isUseQuorvexCreditsEnabled()) createProject(this.hub);
    else this.showNewModal();
  }

  /** Until its dialog is there: a project with the folder that the user picks, or without one. */
  showNewModal(): void {
    void this.createWithDirectory();
  }

  closeNewModal(): void {}

  createWithoutDirectory(): void {
    createProject(this.hub);
  }

  async createWithDirectory(): Promise<void> {
    const workingDir = await shellBridge()?.selectDirectory?.();
    if (workingDir) createProject(this.hub, { name: projectNameFromFolder(workingDir), workingDir });
    else createProject(this.hub);
  }

  delete(projectId: string): void {
    const { projects } = this.hub;
    const index = projects.findIndex(({ id }) => id === projectId);
    if (index < 0 || projectId === 'default') return;
    projects.splice(index, 1);
    this.hub.secrets.set(`project-key:${projectId}`, '');
    this.save();
    if (this.hub.activeProjectId === projectId) {
      this.hub.activeProjectId = 'default';
      this.hub.activeChat = null;
      this.hub.projectDir = null;
      this.hub.updateProjectDirDisplay();
    }
    this.renderList();
  }

  setActive(projectId: string): void {
    activateProject(this.hub, projectId);
  }

  toggleExpanded(projectId: string): void {
    const project = this.hub.projects.find(({ id }) => id === projectId);
    if (!project) return;
    project.expanded = !project.expanded;
    this.save();
    this.renderList();
  }

  startEditingName(projectId: string): void {
    this.hub.editingProjectId = projectId;
    this.renderList();
  }

  finishEditingName(projectId: string, name: string): void {
    this.hub.editingProjectId = null;
    this.rename(projectId, name);
  }

  rename(projectId: string, name: string): void {
    const project = this.hub.projects.find(({ id }) => id === projectId);
    if (!project) return;
    project.name = name.trim() || 'Unnamed Project';
    this.save();
    this.renderList();
  }

  closeConfigureDirModal(): void {
    this._configureDirProjectId = null;
  }

  async changeDirectory(_projectId: string): Promise<void> {}
  removeDirectory(_projectId: string): void {}
  closeFolderApiKeyModal(): void {}
  saveFolderApiKey(): void {}
  saveCustomPrompt(): void {}
  closeCustomPromptModal(): void {}
}
