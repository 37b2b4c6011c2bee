/*
 * Lets the rest of the app call the hub alone and passes each call on to the manager that does the
 * work, from the composer to projects and chats. The managers are reached through `this`, so a
 * method has to be called on the hub, once the manager it needs is set. Where a result is
 * returned, the caller can wait for it or use it; elsewhere it is dropped. A few methods fill in
 * missing arguments from the hub's state first.
 */
import type { HubForwarders } from '../core/contracts/forwarders.ts';
import type { Hub } from '../core/hub.ts';

/** One line each: the manager is looked up at the time of the call. */
export const forwarders: HubForwarders & ThisType<Hub> = {
  getModelAuthMap() {
    return this.composerFooter.getModelAuthMap();
  },
  refreshModelOptions() {
    return this.composerFooter.refreshModelOptions();
  },
  // setCodexFastMode calls this after it has changed the flag, so the options are refreshed with
  // the new value in place.
  refreshReasoningOptions() {
    this.composerFooter.refreshReasoningOptions();
  },
  syncComposerFooterControls() {
    this.composerFooter.syncComposerFooterControls();
  },
  // Without a model this labels the selected one. An empty string from the caller is passed on as
  // it is, since `??` replaces only null and undefined.
  getComposerModelDisplayLabel(model) {
    return this.composerFooter.getComposerModelDisplayLabel(model ?? this.selectedModel ?? '');
  },

  initComposerDropdowns() {
    this.composerDropdowns.initComposerDropdowns();
  },
  syncComposerDropdowns() {
    this.composerDropdowns.syncComposerDropdowns();
  },
  syncComposerDropdown(controlId) {
    this.composerDropdowns.syncComposerDropdown(controlId);
  },
  closeComposerDropdowns(exceptControlId = null) {
    this.composerDropdowns.closeComposerDropdowns(exceptControlId);
  },
  // switchToQuorvexCreditsAndRetry resends right after this call without waiting, so the new mode
  // has to be in force when it returns.
  setUseQuorvexCredits(enabled) {
    this.composerDropdowns.setUseQuorvexCredits(enabled);
  },
  // Only null and undefined are filled in from the hub. An explicit false stays false even while
  // credits are on, so a caller can ask about a mode other than the current one.
  applyDefaultAutoPlaytestForMode(useQuorvexCredits, provider) {
    return this.composerDropdowns.applyDefaultAutoPlaytestForMode(
      useQuorvexCredits ?? this.isUseQuorvexCreditsEnabled(),
      provider ?? this.modelProvider ?? '',
    );
  },
  toggleAutoPlaytest() {
    this.composerDropdowns.toggleAutoPlaytest();
  },

  navigateChat(direction) {
    return this.sidebar.navigateChat(direction);
  },
  toggleSidebar() {
    this.sidebar.toggleSidebar();
  },

  updateSendButton() {
    this.messageSender.updateButton();
  },
  stopInference() {
    this.messageSender.stopInference();
  },

  // Names no chat, unlike saveStatusToChat and finalizeStatusInChat, which are told whose status
  // they deal with.
  showStatus(label, detail, command) {
    this.statusManager.show(label, detail, command);
  },
  hideStatus() {
    this.statusManager.hide();
  },
  finalizeStatusInChat(chatId) {
    this.statusManager.finalizeInChat(chatId);
  },
  saveStatusToChat(chatId, label, detail, command) {
    this.statusManager.saveToChat(chatId, label, detail, command);
  },
  getStoredTurnActionCostMeta(chatId) {
    return this.statusManager.getTurnActionCostMeta(chatId);
  },
  getStoredTurnCreditsMode(chatId) {
    return this.statusManager.getTurnCreditsMode(chatId);
  },

  addTurnActionCost(chatId, charge, meta) {
    this.messageRenderer.addTurnActionCost(chatId, charge, meta);
  },
  syncLatestTurnActionCost(chatId, durationMs) {
    this.messageRenderer.syncLatestTurnActionCost(chatId, durationMs);
  },
  renderMessages() {
    this.messageRenderer.render();
  },
  ensureTimelineForChat(chat) {
    this.messageRenderer.ensureTimelineForChat(chat);
  },
  addToTimeline(item, chat) {
    this.messageRenderer.addToTimeline(item, chat);
  },
  addEmitMessageToChat(content, chat) {
    this.messageRenderer.addEmitMessageToChat(content, chat);
  },
  addAgentTextMessage(content, chat) {
    this.messageRenderer.addAgentTextMessage(content, chat);
  },
  addErrorMessageToChat(error, chat, shouldUpdateUI, options) {
    this.messageRenderer.addErrorMessageToChat(error, chat, shouldUpdateUI, options);
  },
  beginCompactionInChat(chatId) {
    this.messageRenderer.beginCompactionInChat(chatId);
  },
  updateCompactionProgressInChat(chatId, usage) {
    return this.messageRenderer.updateCompactionProgressInChat(chatId, usage);
  },
  finalizeCompactionInChat(chatId, completed) {
    return this.messageRenderer.finalizeCompactionInChat(chatId, completed);
  },

  showPlaytestPanel(chatId) {
    this.playtestPanel.show(chatId);
  },
  // Without a chat id the manager gets null, and has to settle which chat is meant. The same holds
  // for the playtest calls that follow.
  hidePlaytestPanel(finalMessage, chatId = null) {
    this.playtestPanel.hide(finalMessage, chatId);
  },
  setPlaytestResult(message, chatId = null) {
    this.playtestPanel.setResult(message, chatId);
  },
  updatePlaytestStatus(text, chatId = null) {
    this.playtestPanel.updateStatus(text, chatId);
  },
  addPlaytestScript(scriptId, runContext, code, chatId = null) {
    this.playtestPanel.addScript(scriptId, runContext, code, chatId);
  },
  addPlaytestScriptScreenshots(scriptId, screenshots, chatId = null) {
    this.playtestPanel.addScriptScreenshots(scriptId, screenshots, chatId);
  },

  showDiffPreviewToChat(diff, chat, shouldUpdateUI) {
    this.diffPreview.showToChat(diff, chat, shouldUpdateUI);
  },

  openSettings() {
    this.settings.open();
  },
  closeSettings() {
    this.settings.close();
  },
  saveSettings() {
    return this.settings.save();
  },
  installPlugin() {
    return this.settings.installPlugin();
  },
  // Nothing comes back from here, so a caller can't wait for the key to be saved, as it can with
  // saveSettings.
  saveSetupApiKey() {
    this.setupFlow.saveSetupApiKey();
  },
  // The setup flow has an install of its own beside the one in the settings. Both end up on the
  // one hub object, so their names must differ.
  installPluginSetup() {
    return this.setupFlow.installPlugin();
  },
  confirmPluginAlreadyInstalledSetup() {
    return this.setupFlow.confirmPluginAlreadyInstalled();
  },
  syncAutoPlaytestToEdge() {
    this.settings.syncAutoPlaytestToEdge();
  },

  showDeleteChatModal(chatId, projectId, title = '') {
    this.modals.showDeleteChatModal(chatId, projectId, title);
  },
  closeDeleteChatModal() {
    this.modals.closeDeleteChatModal();
  },
  // Takes no id: the modals manager has to know from showDeleteChatModal which chat is meant.
  // Confirming the deletion of a project works the same way.
  confirmDeleteChat() {
    this.modals.confirmDeleteChat();
  },
  showDeleteProjectModal(projectId, name = '') {
    this.modals.showDeleteProjectModal(projectId, name);
  },
  closeDeleteProjectModal() {
    this.modals.closeDeleteProjectModal();
  },
  updateDeleteProjectConfirmState() {
    this.modals.updateDeleteProjectConfirmState();
  },
  confirmDeleteProject() {
    this.modals.confirmDeleteProject();
  },
  showAppAlertModal(title, message, focusSelector = null, options = {}) {
    this.modals.showAppAlertModal(title, message, focusSelector, options);
  },
  closeAppAlertModal() {
    this.modals.closeAppAlertModal();
  },
  captureModalFocus(modalId) {
    this.modals.captureModalFocus(modalId);
  },
  restoreFocusAfterModal(modalId, preferredSelector = null) {
    this.modals.restoreFocusAfterModal(modalId, preferredSelector);
  },

  normalizeLocalPreviewSrc(source) {
    return this.imagePreview.normalizeLocalPreviewSrc(source);
  },
  // The default stands in only for a missing text; an empty string goes through unchanged.
  openImagePreview(source, altText = 'Image preview') {
    this.imagePreview.openImagePreview(source, altText);
  },
  closeImagePreview() {
    this.imagePreview.closeImagePreview();
  },

  // A single chat takes another way: saveChat stamps it and marks it as dirty with the project
  // manager.
  saveProjects() {
    this.projectManager.save();
  },
  createNewProject() {
    this.projectManager.create();
  },
  showNewProjectModal() {
    this.projectManager.showNewModal();
  },
  closeNewProjectModal() {
    this.projectManager.closeNewModal();
  },
  createProjectWithoutDirectory() {
    return this.projectManager.createWithoutDirectory();
  },
  createProjectWithDirectory() {
    return this.projectManager.createWithDirectory();
  },
  closeFolderApiKeyModal() {
    this.projectManager.closeFolderApiKeyModal();
  },
  // Takes neither key nor project. The project's id was handed over when the modal was opened,
  // which the API key reminder does on the project manager directly.
  saveFolderApiKey() {
    return this.projectManager.saveFolderApiKey();
  },
  renderProjectList() {
    this.projectManager.renderList();
  },
  // sendAddQuorvexMCPServerPreference puts the result into its message without awaiting it, so
  // this has to give the key itself and not a promise.
  getEffectiveApiKey() {
    return this.projectManager.getEffectiveApiKey();
  },
  getSortedChats(chats) {
    return this.projectManager.getSortedChats(chats);
  },

  createNewChat() {
    return this.chatManager.create();
  },
  // Has no way to pass options. Restoring the chat at start needs `isAsked: false`, and so calls
  // the chat manager itself.
  setActiveChat(chatId, projectId) {
    return this.chatManager.setActive(chatId, projectId);
  },

  closeEditConfirmModal() {
    this.messageEditor.closeConfirmModal();
  },
  confirmRewind(revertScripts) {
    return this.messageEditor.confirmRewind(revertScripts);
  },
  updateQueueIndicator() {
    this.pendingMessageUI.updateIndicator();
  },
};
