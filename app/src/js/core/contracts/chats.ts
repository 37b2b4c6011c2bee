/** Projects, chats, their storage, the sidebar and the tabs, as other features use them. */

import type { Chat, Project, ProviderId } from '../records.ts';
import type { SendOptions } from './conversation.ts';

export interface HelperSettings {
  customPrompt?: string;
  /** The file was damaged, and this is an earlier version of it. */
  isBackup?: boolean;
  [field: string]: unknown;
}

/** What a commit of one chat to the site says about it. */
export interface ChatCommitMetadata {
  chatId: string;
  projectId: string;
  projectDir: string | null;
  provider: ProviderId;
  claudeSessionId: string | null;
  codexThreadId: string | null;
  /** Copy of a chat that is no longer in the tree. */
  deletedChat: Chat | null;
}

/** A field that is there counts, null included; an empty project or provider doesn't. */
export type ChatCommitOverrides = Partial<Omit<ChatCommitMetadata, 'projectId' | 'provider'>> & {
  projectId?: string | null;
  provider?: string | null;
};

/**
 * A text that is made piece by piece whenever it is read. Many megabytes in one string hold the page when they are joined
 * or parsed, and so does the garbage collector when they are kept in pieces.
 */
export type LongText = () => Iterable<string>;

export interface ChatCommitDescriptor extends Omit<ChatCommitMetadata, 'deletedChat'> {
  /** The chat's place in the site's copy of the store, and its JSON text. */
  quorvex_chat_file: { path: string; content: LongText };
}

/** The durable store behind the project tree. */
export interface ProjectSyncManagerApi {
  /** Saves that failed in a row; 0 after a success. */
  readonly localSaveFailureCount: number;
  readonly saveToStorageInProgress: boolean;
  /** Saves at once in place of the pending retry; rejects when that save fails. */
  retryLocalSave(): Promise<void>;
  /** For a change that must be in its file before the next step. A failure is tried again like any other. */
  flushLocalSave(): Promise<void>;
  /** Resolves once a save has taken what there is now, however long that takes. */
  whenSaved(): Promise<void>;
  /** For a helper that is back: a failed save needn't wait for its retry. */
  retryFailedSave(): void;
  /** For a page that may be about to go: a save that is due needn't wait for its time. */
  hurrySave(): void;
  /** For a page that goes this moment: gives what is unsaved to the host, which outlives it. */
  handOverUnsaved(): void;
  /** For a project or chat that was just made: a crash may come before the next save. */
  keepNew(chat?: Chat): void;
  initFilesystem(): Promise<void>;
  /** Puts the loaded tree into the store, beside what the user has made meanwhile. Saves wait for this. */
  seedStore(): void;
  whenSeeded(): Promise<void>;
  /** Null when durable storage is unavailable. */
  loadHelperSettings(): Promise<HelperSettings | null>;
  saveHelperSettings(settings: HelperSettings): Promise<boolean | null>;
  /** Reads a stub's file; false when the chat can't be used. */
  ensureChatLoaded(chat: Chat, projectId: string): Promise<boolean>;
  markChatDirty(chatId: string): void;
  /** Null for a chat that is neither in the tree nor given. */
  buildChatCommitMetadata(chatId: string, overrides?: ChatCommitOverrides): ChatCommitMetadata | null;
  /** Reads the chat's file when need be; null when it can't be read or is gone. */
  buildChatSyncDescriptor(
    chatId: string,
    overrides?: ChatCommitOverrides,
  ): Promise<ChatCommitDescriptor | null>;
}

export interface ProjectManagerApi {
  readonly syncManager: ProjectSyncManagerApi;
  /** The project whose folder the folder dialog shows. */
  readonly _configureDirProjectId: string | null;
  loadWithSync(): Promise<void>;
  /** False while a slow store still owes its projects: a chat that seems gone may only be late. */
  readonly treeIsKnown: boolean;
  save(): void;
  renderList(): void;
  getActive(): Project | null;
  getEffectiveApiKey(): string;
  getSortedChats(chats: Chat[]): Chat[];
  startPolling(): void;

  /** After any change to a chat: a save follows that writes its file. */
  markChatDirty(chatId: string): void;

  /** Makes it the active project, whose folder and account key are in force; the open chat stays. */
  setActive(projectId: string): void;
  toggleExpanded(projectId: string): void;
  /** Opens the project's menu below the anchor, in window coordinates. */
  showMenu(projectId: string, anchor: Pick<DOMRectReadOnly, 'left' | 'bottom'>): void;
  /** The pointer holds a folder of the sidebar, or the folders still ease back. */
  isMovingFolder(): boolean;
  startEditingName(projectId: string): void;
  finishEditingName(projectId: string, name: string): void;
  rename(projectId: string, name: string): void;

  create(): void;
  showNewModal(): void;
  closeNewModal(): void;
  createWithoutDirectory(): void;
  createWithDirectory(): Promise<void>;
  delete(projectId: string): void;
  showConfigureDirModal(projectId: string): void;
  closeConfigureDirModal(): void;
  changeDirectory(projectId: string): Promise<void>;
  removeDirectory(projectId: string): void;
  showFolderApiKeyModal(projectId: string): void;
  closeFolderApiKeyModal(): void;
  saveFolderApiKey(): void;
  /** Back to the account's own key. */
  clearApiKey(projectId: string): void;
  showCustomPromptModal(projectId: string): void;
  saveCustomPrompt(): void;
  closeCustomPromptModal(): void;
  clearCustomPrompt(projectId: string): void;
}

export interface OpeningOptions {
  /** False for a chat that the user hasn't asked for: it opens below the settings. */
  isAsked?: boolean;
}

export interface ChatManagerApi {
  create(): Chat | null;
  /** `isBehind` leaves the chat on screen where it is. */
  createInProject(
    projectId: string,
    seed?: Partial<Chat>,
    options?: OpeningOptions & { isBehind?: boolean },
  ): Chat | null;
  /** Opens a chat; without a project, in the first one that holds it. Open settings give way to it. */
  setActive(chatId: string, projectId?: string, options?: OpeningOptions): Promise<void>;
  /** Gives the composer what the open chat runs on, fitted to its account's route. */
  takeOverSelection(): void;
  /** The welcome shows in place of the open chat. */
  closeActive(): void;
  delete(chatId: string, projectId: string): Promise<void>;
  /** Stops the turn and ends the helper's session of a chat that is about to be deleted. */
  endSession(chatId: string): void;
  findById(chatId: string): Chat | null;
  startEditingName(chatId: string): void;
  finishEditingName(chatId: string, name: string): void;
  renameById(chatId: string, name: string): Promise<void>;
}

export interface SidebarApi {
  bindSidebarAutoCollapse(): void;
  setupChatFloatingComposerClearanceSync(): void;
  applySidebarState(): void;
  toggleSidebar(): void;
  holdSections(isOpen: boolean): void;
  navigateChat(direction: -1 | 1): Promise<void>;
}

export interface TitlebarTabsApi {
  bind(): void;
}

export interface SidebarHoverCardApi {
  bind(): void;
}

export interface DragDropApi {
  setup(): void;
}

export interface ChatCommitRequest extends ChatCommitOverrides {
  chatId: string;
  /** The reason is for the record only, such as "chat_rename" or "turn_done". */
  reason?: string;
  /** The account that a turn ran under: somebody else may have signed in before its end. Else the chat's present one. */
  accountId?: string;
}

export interface ChatSyncApi {
  /** False for a chat that is neither in the tree nor given. */
  scheduleChatCommit(request: ChatCommitRequest): boolean;
  /**
   * Of the account or of any project: what has waited for another key is tried. `isAcceptedAgain` also tries what waits
   * because of a key that the edge now takes again.
   */
  handleApiKeyChange(options?: { isAcceptedAgain?: boolean }): void;
  loadPendingState(): void;
  flushPendingWork(): Promise<void>;
}

/** Operations of the hub that belong to chats and projects. */
export interface ChatOperations {
  scheduleActiveChatRestore(): void;
  restoreActiveChat(): Promise<void>;
  updateProjectDirDisplay(): void;
  schedulePendingSyncReplay(): void;
  resendLastUserTurn(chat: Chat, options?: SendOptions): boolean;
  /** The actions of error cards. Each refuses while the open chat is busy, and tells whether it has sent. */
  retryCodexPlanRestrictedFailureWithGpt56Terra(): boolean;
  retryAfterProviderReauth(): boolean;
  continueClaudeInFreshSession(card: { chatId?: string; opId: string }): boolean;
  startCodexBrowserLoginFromChat(): Promise<{ success: boolean; error?: string }>;
  createRipple(event: MouseEvent, button: HTMLElement): void;
  returnToLoginScreen(
    provider?: ProviderId,
    options?: { forceProviderAuth?: boolean; openLogin?: boolean },
  ): void;
  /** Leads to where the open chat's key is entered. */
  showApiKeyReminder(text?: string): void;
}
