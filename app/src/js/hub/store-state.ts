/*
 * Forwards the hub's properties to one shared store, so that reading or assigning them works on
 * the store's state and leaves no second copy here. Getters ask the store afresh at each access.
 * The setters for the model selection and the credits send a patch of a single field through
 * updateModelSelection or updateCredits, while those for the chat and the projects call the store
 * directly. `_projects` is a plain field that the `projects` accessor neither reads nor writes.
 */
import type { StoreBackedState } from '../core/contracts/state.ts';
import type { Chat, Credits, ModelSelection, Project } from '../core/records.ts';
import { type StateStore, store } from '../core/state-store.ts';

/** The hub's properties whose truth lives in the store. */
export abstract class HubStoreState implements StoreBackedState {
  /**
   * This is the imported instance, so two hubs would share their state. It is set before the
   * fields of a subclass, whose initialisers can therefore use the accessors.
   */
  readonly store: StateStore = store;

  /** The loaded tree on its way into the store. */
  _projects: Project[] = [];

  /**
   * Types without a property: the setters below throw if nothing has supplied these two methods by
   * the time they run.
   */
  declare updateModelSelection: (patch: Partial<ModelSelection>) => void;
  declare updateCredits: (patch: Partial<Credits>) => void;

  get activeChat(): Chat | null {
    return this.store.getActiveChat();
  }
  /**
   * Just the id is handed over, and null clears the selection. Other changes to the passed object
   * don't reach the store by this assignment.
   */
  set activeChat(chat: Chat | null) {
    this.store.setActiveChat(chat?.id ?? null);
  }

  get activeProjectId(): string | null {
    return this.store.get('activeProjectId');
  }
  set activeProjectId(id: string | null) {
    this.store.set('activeProjectId', id);
  }

  get projects(): Project[] {
    return this.store.get('projects');
  }
  set projects(projects: Project[]) {
    this.store.setProjects(projects);
  }

  /**
   * Covers the active chat alone: another chat still at work doesn't count, and without an active
   * chat the answer is false.
   */
  get isProcessing(): boolean {
    const chatId = this.store.get('activeChatId');
    return chatId !== null && this.store.isChatProcessing(chatId);
  }

  get modelProvider(): ModelSelection['provider'] {
    return this.store.get('modelSelection').provider;
  }
  /**
   * The patch names no model, so this setter leaves it to updateModelSelection whether the old one
   * still fits.
   */
  set modelProvider(provider: ModelSelection['provider']) {
    this.updateModelSelection({ provider });
  }

  get selectedModel(): string | null {
    return this.store.get('modelSelection').model;
  }
  set selectedModel(model: string | null) {
    this.updateModelSelection({ model });
  }

  get useQuorvexCredits(): boolean {
    return this.store.get('modelSelection').useQuorvexCredits;
  }
  set useQuorvexCredits(enabled: boolean) {
    this.updateModelSelection({ useQuorvexCredits: enabled });
  }

  get codexFastMode(): boolean {
    return this.store.get('modelSelection').codexFastMode;
  }
  set codexFastMode(enabled: boolean) {
    this.updateModelSelection({ codexFastMode: enabled });
  }

  /**
   * Compares with true, so a missing value, 1 or 'true' reads as off.
   */
  get quorvexCreditsFastMode(): boolean {
    return this.store.get('modelSelection').quorvexCreditsFastMode === true;
  }
  /** A paid option: nothing but true turns it on. */
  set quorvexCreditsFastMode(enabled: boolean) {
    this.updateModelSelection({ quorvexCreditsFastMode: enabled === true });
  }

  get reasoningLevelsByModel(): ModelSelection['reasoningLevelsByModel'] {
    return this.store.get('modelSelection').reasoningLevelsByModel;
  }
  /**
   * The map travels as one whole field. Editing an entry of the map that the getter returned
   * bypasses updateModelSelection.
   */
  set reasoningLevelsByModel(levels: ModelSelection['reasoningLevelsByModel']) {
    this.updateModelSelection({ reasoningLevelsByModel: levels });
  }

  /**
   * The store calls this field creditsReasoningLevelsByModel, without the hub's prefix.
   */
  get quorvexCreditsReasoningLevelsByModel(): ModelSelection['creditsReasoningLevelsByModel'] {
    return this.store.get('modelSelection').creditsReasoningLevelsByModel;
  }
  set quorvexCreditsReasoningLevelsByModel(levels: ModelSelection['creditsReasoningLevelsByModel']) {
    this.updateModelSelection({ creditsReasoningLevelsByModel: levels });
  }

  get actionsRemaining(): number | null {
    return this.store.get('credits').actionsRemaining;
  }
  /**
   * Setting both figures takes two updateCredits calls, as each patch holds one of them.
   */
  set actionsRemaining(remaining: number | null) {
    this.updateCredits({ actionsRemaining: remaining });
  }

  get actionsLimit(): number | null {
    return this.store.get('credits').actionsLimit;
  }
  set actionsLimit(limit: number | null) {
    this.updateCredits({ actionsLimit: limit });
  }
}
