/** Hub members that hand their arguments on, so that callers needn't know which manager does the work. */
import type { PlaytestPanelApi } from './cards.ts';
import type { ChatManagerApi, ProjectManagerApi, SidebarApi } from './chats.ts';
import type { ComposerDropdownsApi, ComposerFooterApi } from './composer.ts';
import type { MessageEditorApi, MessageSenderApi, PendingMessageUIApi } from './conversation.ts';
import type { ImagePreviewApi, ModalsApi } from './link.ts';
import type { SettingsApi } from './settings.ts';
import type { SetupFlowApi } from './setup.ts';
import type { DiffPreviewApi, MessageRendererApi, StatusManagerApi } from './timeline.ts';

export interface HubForwarders
  extends ComposerFooterApi,
    Omit<ComposerDropdownsApi, 'openComposerDropdown' | 'focusComposerDropdownItem'>,
    ModalsApi,
    ImagePreviewApi,
    Pick<SidebarApi, 'navigateChat' | 'toggleSidebar'>,
    Pick<
      MessageRendererApi,
      | 'addTurnActionCost'
      | 'syncLatestTurnActionCost'
      | 'ensureTimelineForChat'
      | 'addEmitMessageToChat'
      | 'addAgentTextMessage'
      | 'addErrorMessageToChat'
      | 'beginCompactionInChat'
      | 'updateCompactionProgressInChat'
      | 'finalizeCompactionInChat'
    >,
    Pick<
      ProjectManagerApi,
      'getEffectiveApiKey' | 'getSortedChats' | 'closeFolderApiKeyModal' | 'saveFolderApiKey'
    > {
  updateSendButton: MessageSenderApi['updateButton'];
  stopInference: MessageSenderApi['stopInference'];

  showStatus: StatusManagerApi['show'];
  hideStatus: StatusManagerApi['hide'];
  finalizeStatusInChat: StatusManagerApi['finalizeInChat'];
  saveStatusToChat: StatusManagerApi['saveToChat'];
  getStoredTurnActionCostMeta: StatusManagerApi['getTurnActionCostMeta'];
  getStoredTurnCreditsMode: StatusManagerApi['getTurnCreditsMode'];

  renderMessages(): void;
  addToTimeline(...args: Parameters<MessageRendererApi['addToTimeline']>): void;

  showPlaytestPanel: PlaytestPanelApi['show'];
  hidePlaytestPanel: PlaytestPanelApi['hide'];
  setPlaytestResult: PlaytestPanelApi['setResult'];
  updatePlaytestStatus: PlaytestPanelApi['updateStatus'];
  addPlaytestScript: PlaytestPanelApi['addScript'];
  addPlaytestScriptScreenshots: PlaytestPanelApi['addScriptScreenshots'];

  showDiffPreviewToChat: DiffPreviewApi['showToChat'];

  openSettings: SettingsApi['open'];
  closeSettings: SettingsApi['close'];
  saveSettings: SettingsApi['save'];
  installPlugin: SettingsApi['installPlugin'];
  saveSetupApiKey: SetupFlowApi['saveSetupApiKey'];
  installPluginSetup: SetupFlowApi['installPlugin'];
  confirmPluginAlreadyInstalledSetup: SetupFlowApi['confirmPluginAlreadyInstalled'];
  syncAutoPlaytestToEdge: SettingsApi['syncAutoPlaytestToEdge'];

  saveProjects: ProjectManagerApi['save'];
  createNewProject: ProjectManagerApi['create'];
  showNewProjectModal: ProjectManagerApi['showNewModal'];
  closeNewProjectModal: ProjectManagerApi['closeNewModal'];
  createProjectWithoutDirectory: ProjectManagerApi['createWithoutDirectory'];
  createProjectWithDirectory: ProjectManagerApi['createWithDirectory'];
  renderProjectList: ProjectManagerApi['renderList'];

  createNewChat: ChatManagerApi['create'];
  setActiveChat: ChatManagerApi['setActive'];

  closeEditConfirmModal: MessageEditorApi['closeConfirmModal'];
  confirmRewind: MessageEditorApi['confirmRewind'];
  updateQueueIndicator: PendingMessageUIApi['updateIndicator'];
}
