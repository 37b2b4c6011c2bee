/*
 * Gathers the operations on projects behind one object and hands much of the work on: storing to
 * the sync manager, drawing to the project UI, the rest to functions that take the hub. The
 * project list and the active id live on the hub and are looked up at each call, so no copy can go
 * stale here. The class itself keeps the ids of the projects that its dialogs were opened for:
 * showing a dialog sets one, saving or closing clears it. Changes made here alter the project in
 * place and then save it.
 */
import { accountKeyOfProject } from '../../core/account-key.ts';
import { accountOnScreen } from '../../core/accounts.ts';
import type { ProjectManagerApi } from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import type { Chat, Project } from '../../core/records.ts';
import { readKeyToSave } from '../../setup/sign-in/api-validation.ts';
import { hideDialog } from '../../ui/modals.ts';
import { ProjectSyncManager } from '../storage/project-sync-manager.ts';
import { activateProject } from './active-project.ts';
import { createProject } from './create-project.ts';
import { deleteProject } from './delete-project.ts';
import {
  closeNewProjectDialog,
  createWithDirectory,
  createWithoutDirectory,
  showNewProjectDialog,
} from './new-project-dialog.ts';
import { getSortedChats } from './project-list.ts';
import { showProjectMenu } from './project-menu.ts';
import * as settings from './project-settings.ts';
import { ProjectUI } from './project-ui.ts';

/** The projects, and the one door to their durable store. */
export class ProjectManager implements ProjectManagerApi {
  readonly syncManager: ProjectSyncManager;
  /**
   * Set when the folder dialog opens and cleared when it closes. Unlike the two ids below, it can
   * be read from outside.
   */
  _configureDirProjectId: string | null = null;
  private _folderApiKeyProjectId: string | null = null;
  private _customPromptProjectId: string | null = null;

  private readonly ui: ProjectUI;

  constructor(private readonly hub: Hub) {
    this.syncManager = new ProjectSyncManager(hub);
    this.ui = new ProjectUI(hub);
  }

  // ---- questions

  getActive(): Project | null {
    // An active id that names no project falls back to the first one; null comes only from an
    // empty list.
    const { projects, activeProjectId } = this.hub;
    return projects.find(({ id }) => id === activeProjectId) ?? projects[0] ?? null;
  }

  /** The account key in force: the active project's own, else the account's. */
  getEffectiveApiKey(): string {
    const project = this.getActive();
    return project ? accountKeyOfProject(this.hub, project) : this.hub.apiKey;
  }

  // ---- the sidebar's list

  renderList(): void {
    this.ui.renderList();
  }

  isMovingFolder(): boolean {
    return this.ui.isMovingFolder;
  }

  showMenu(projectId: string, anchor: Pick<DOMRectReadOnly, 'left' | 'bottom'>): void {
    showProjectMenu(this.hub, projectId, anchor);
  }

  getSortedChats(chats: Chat[]): Chat[] {
    return getSortedChats(chats);
  }

  // ---- the durable store

  loadWithSync(): Promise<void> {
    return this.syncManager.loadWithSync();
  }

  get treeIsKnown(): boolean {
    return this.syncManager.treeIsKnown;
  }

  save(): void {
    this.syncManager.saveToLocal();
  }

  ensureChatLoaded(chat: Chat, projectId: string): Promise<boolean> {
    return this.syncManager.ensureChatLoaded(chat, projectId);
  }

  markChatDirty(chatId: string): void {
    this.syncManager.markChatDirty(chatId);
  }

  /** Nothing is changed outside this page, so there is nothing to ask for. */
  startPolling(): void {}

  // ---- projects

  create(): void {
    // With this choice on, a project is made at once with the default name, no folder and no key;
    // otherwise the dialog comes first.
    if (accountOnScreen(this.hub).choices?.useQuorvexCredits) createProject(this.hub);
    else this.showNewModal();
  }

  showNewModal(): void {
    showNewProjectDialog(this.hub);
  }

  closeNewModal(): void {
    closeNewProjectDialog(this.hub);
  }

  createWithoutDirectory(): void {
    createWithoutDirectory(this.hub);
  }

  createWithDirectory(): Promise<void> {
    return createWithDirectory(this.hub);
  }

  delete(projectId: string): void {
    deleteProject(this.hub, projectId);
  }

  setActive(projectId: string): void {
    activateProject(this.hub, projectId);
  }

  toggleExpanded(projectId: string): void {
    const project = this.find(projectId);
    if (!project) return;
    // Whether the folder is open belongs to the project, so it is saved with it.
    project.expanded = !project.expanded;
    this.save();
    this.renderList();
  }

  /**
   * Only marks the project; the render that follows draws its name as a field. The hub holds one
   * such id, so one name is edited at a time.
   */
  startEditingName(projectId: string): void {
    this.hub.editingProjectId = projectId;
    this.renderList();
  }

  finishEditingName(projectId: string, name: string): void {
    // Cleared before the rename, whose render would otherwise draw the field again.
    this.hub.editingProjectId = null;
    this.rename(projectId, name);
  }

  rename(projectId: string, name: string): void {
    const project = this.find(projectId);
    if (!project) return;
    // A name of blanks alone becomes "Unnamed Project"; others lose the blanks around them.
    project.name = name.trim() || 'Unnamed Project';
    this.save();
    this.renderList();
  }

  // ---- what a project has of its own

  /** The built-in project has no folder. */
  showConfigureDirModal(projectId: string): void {
    const project = this.find(projectId);
    if (!project || projectId === 'default') return;
    this._configureDirProjectId = projectId;
    settings.showFolderDialog(this.hub, project);
  }

  closeConfigureDirModal(): void {
    this._configureDirProjectId = null;
    hideDialog(this.hub, 'configure-dir-modal');
  }

  /**
   * Works on the id it is given, not on the one stored for the dialog.
   */
  changeDirectory(projectId: string): Promise<void> {
    return settings.chooseFolder(this.hub, projectId);
  }

  removeDirectory(projectId: string): void {
    settings.setFolder(this.hub, projectId, null);
  }

  /**
   * Unlike the folder dialog, this one opens for the built-in project too.
   */
  showFolderApiKeyModal(projectId: string): void {
    const project = this.find(projectId);
    if (!project) return;
    this._folderApiKeyProjectId = projectId;
    settings.showKeyDialog(this.hub, project);
  }

  closeFolderApiKeyModal(): void {
    this._folderApiKeyProjectId = null;
    settings.closeKeyDialog(this.hub);
  }

  saveFolderApiKey(): void {
    // Looked up before the dialog closes, which clears the id. A null key leaves the dialog open
    // with its id in place; if the project is gone by now, nothing is stored but the dialog still
    // closes.
    const project = this.find(this._folderApiKeyProjectId ?? '');
    const key = readKeyToSave('input-folder-api-key');
    if (key === null) return;
    if (project) settings.setProjectKey(this.hub, project, key);
    this.closeFolderApiKeyModal();
  }

  /**
   * Clearing takes the same way as saving, with an empty key.
   */
  clearApiKey(projectId: string): void {
    const project = this.find(projectId);
    if (project) settings.setProjectKey(this.hub, project, '');
  }

  showCustomPromptModal(projectId: string): void {
    const project = this.find(projectId);
    if (!project) return;
    this._customPromptProjectId = projectId;
    settings.showPromptDialog(this.hub, project);
  }

  saveCustomPrompt(): void {
    // The id goes along as it is, null included, and is cleared only after the call that needs it.
    settings.savePromptFromDialog(this.hub, this._customPromptProjectId);
    this._customPromptProjectId = null;
  }

  closeCustomPromptModal(): void {
    this._customPromptProjectId = null;
    settings.closePromptDialog(this.hub);
  }

  clearCustomPrompt(projectId: string): void {
    const project = this.find(projectId);
    if (!project) return;
    // No render is needed for the menu: it builds its entries afresh each time it opens, so the
    // badge and the "clear" entry are gone the next time.
    project.customPrompt = null;
    this.save();
  }

  private find(projectId: string): Project | undefined {
    return this.hub.projects.find(({ id }) => id === projectId);
  }
}
