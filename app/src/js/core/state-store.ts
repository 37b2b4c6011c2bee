/**
 * The state that several features must agree on, and its subscribers. Lists, sets and chat records are changed in place
 * and announced with `notify`; `modelSelection` and `credits` are replaced whole, because `set` ignores an identical value.
 */
import type { Chat, Credits, ModelSelection, Project } from './records.ts';
import { TurnEvents } from './turn-events.ts';

export interface State {
  projects: Project[];
  activeChatId: string | null;
  activeProjectId: string | null;
  /** Chats whose turn is in flight, in the order they started. Walk a copy when the walk may change it. */
  processingChatIds: Set<string>;
  playtestActive: boolean;
  activePlaytestPanelId: string | null;
  activePlaytestChatId: string | null;
  modelSelection: ModelSelection;
  /** Known for this page session only. */
  credits: Credits;
}

export type StateKey = keyof State;

/** A value changed in place may come with itself or with nothing as its old value. */
export type StateListener<Key extends StateKey> = (
  value: State[Key],
  oldValue: State[Key] | undefined,
  key: Key,
) => void;

export type AnyStateListener = (value: State[StateKey], oldValue: unknown, key: StateKey) => void;

type ListenersByKey = { readonly [Key in StateKey]: Set<StateListener<Key>> };

/** Trees written by early versions hold projects without a list of chats. */
function chatsOf(project: Project): Chat[] {
  return project.chats ?? [];
}

export class StateStore {
  readonly turns = new TurnEvents();

  private readonly state: State = {
    projects: [],
    activeChatId: null,
    activeProjectId: null,
    processingChatIds: new Set(),
    playtestActive: false,
    activePlaytestPanelId: null,
    activePlaytestChatId: null,
    modelSelection: {
      provider: null,
      model: null,
      useQuorvexCredits: false,
      codexFastMode: false,
      quorvexCreditsFastMode: false,
      reasoningLevelsByModel: {},
      creditsReasoningLevelsByModel: {},
    },
    credits: { actionsRemaining: null, actionsLimit: null },
  };

  private readonly listeners: ListenersByKey = {
    projects: new Set(),
    activeChatId: new Set(),
    activeProjectId: new Set(),
    processingChatIds: new Set(),
    playtestActive: new Set(),
    activePlaytestPanelId: new Set(),
    activePlaytestChatId: new Set(),
    modelSelection: new Set(),
    credits: new Set(),
  };

  private readonly anyListeners = new Set<AnyStateListener>();

  /** The ended ones stay, so that a late frame finds its chat gone. */
  private readonly chatLifetimes = new Map<string, AbortController>();

  /** The live value, not a copy. */
  get<Key extends StateKey>(key: Key): State[Key] {
    return this.state[key];
  }

  set<Key extends StateKey>(key: Key, value: State[Key]): void {
    this.assign(key, value)?.();
  }

  /** Assigns everything before the first subscriber hears of it. */
  batch(updates: Partial<State>): void {
    const announcements = Object.keys(updates).map((key) => {
      if (!this.isKey(key)) return undefined;
      const value = updates[key];
      return value === undefined ? undefined : this.assign(key, value);
    });
    for (const announce of announcements) announce?.();
  }

  /** Calls the subscribers of the key, then those of every key, and returns when all have run. */
  notify<Key extends StateKey>(key: Key, value: State[Key], oldValue?: State[Key]): void {
    // A Set's own walk skips who was unsubscribed meanwhile and reaches who was added.
    this.listeners[key].forEach((listener) => {
      runListener(() => listener(value, oldValue, key));
    });
    this.anyListeners.forEach((listener) => {
      runListener(() => listener(value, oldValue, key));
    });
  }

  subscribe(key: '*', listener: AnyStateListener): () => void;
  subscribe<Key extends StateKey>(key: Key, listener: StateListener<Key>): () => void;
  subscribe<Key extends StateKey>(
    key: Key | '*',
    listener: StateListener<Key> & AnyStateListener,
  ): () => void {
    return key === '*'
      ? addListener(this.anyListeners, listener)
      : addListener(this.listeners[key], listener);
  }

  subscribeAll(listener: AnyStateListener): () => void {
    return addListener(this.anyListeners, listener);
  }

  setProjects(projects: Project[]): void {
    for (const project of projects) {
      if (project.chats) project.chats = withoutDuplicates(project.chats);
    }
    this.set('projects', projects);
    if (this.state.activeChatId && !this.getActiveChat()) {
      console.warn('[STATE] Active chat no longer exists, clearing');
      this.set('activeChatId', null);
    }
  }

  /** False for an unknown project and for a chat that it already holds. */
  addChat(projectId: string, chat: Chat): boolean {
    const { projects } = this.state;
    const project = projects.find(({ id }) => id === projectId);
    if (!project) return false;
    if (chatsOf(project).some(({ id }) => id === chat.id)) {
      console.warn('[STATE] Attempted to add duplicate chat:', chat.id);
      return false;
    }
    project.chats ??= [];
    project.chats.unshift(chat);
    this.notify('projects', projects, projects);
    return true;
  }

  removeChat(chatId: string): boolean {
    const { projects, processingChatIds } = this.state;
    const chats = projects.map(chatsOf).find((list) => list.some(({ id }) => id === chatId));
    if (!chats) return false;
    chats.splice(
      chats.findIndex(({ id }) => id === chatId),
      1,
    );
    if (this.state.activeChatId === chatId) this.set('activeChatId', null);
    processingChatIds.delete(chatId);
    this.endChatLifetime(chatId);
    this.notify('projects', projects, projects);
    return true;
  }

  /** Aborts when the chat is removed on purpose. One that the tree merely lacks isn't gone: it may still be read. */
  chatLifetime(chatId: string): AbortSignal {
    return this.lifetimeOf(chatId).signal;
  }

  /** For who has taken a chat out of the tree without `removeChat`. */
  endChatLifetime(chatId: string): void {
    this.lifetimeOf(chatId).abort();
  }

  /** False when no project holds the chat. Setting the active chat again tells nobody. */
  setActiveChat(chatId: string | null): boolean {
    if (chatId && !this.getChatById(chatId)) {
      console.warn('[STATE] Cannot set active chat - does not exist:', chatId);
      return false;
    }
    this.set('activeChatId', chatId || null);
    return true;
  }

  getActiveChat(): Chat | null {
    return this.getChatById(this.state.activeChatId);
  }

  getChatById(chatId: string | null | undefined): Chat | null {
    if (!chatId) return null;
    for (const project of this.state.projects) {
      const chat = chatsOf(project).find(({ id }) => id === chatId);
      if (chat) return chat;
    }
    return null;
  }

  isChatProcessing(chatId: string): boolean {
    return this.state.processingChatIds.has(chatId);
  }

  isAnyChatProcessing(): boolean {
    return this.state.processingChatIds.size > 0;
  }

  startProcessing(chatId: string): void {
    const { processingChatIds } = this.state;
    if (processingChatIds.has(chatId)) return;
    processingChatIds.add(chatId);
    this.notify('processingChatIds', processingChatIds);
  }

  stopProcessing(chatId: string): void {
    const { processingChatIds } = this.state;
    if (processingChatIds.delete(chatId)) this.notify('processingChatIds', processingChatIds);
  }

  clearAllProcessing(): void {
    const { processingChatIds } = this.state;
    if (processingChatIds.size === 0) return;
    processingChatIds.clear();
    this.notify('processingChatIds', processingChatIds);
  }

  setPlaytestActive(active: boolean, panelId: string | null = null, chatId: string | null = null): void {
    this.batch({ playtestActive: active, activePlaytestPanelId: panelId, activePlaytestChatId: chatId });
  }

  /** Shows the state in the developer console. */
  debug(): void {
    const { projects, activeChatId, activeProjectId, processingChatIds, playtestActive } = this.state;
    console.log('[STATE] Current state:', {
      projectCount: projects.length,
      activeChatId,
      activeProjectId,
      processingChatIds: [...processingChatIds],
      playtestActive,
    });
  }

  /** Gives the announcement of the change, or nothing when the value was there already. */
  private assign<Key extends StateKey>(key: Key, value: State[Key]): (() => void) | undefined {
    const oldValue = this.state[key];
    if (value === oldValue) return undefined;
    this.state[key] = value;
    return () => this.notify(key, value, oldValue);
  }

  private lifetimeOf(chatId: string): AbortController {
    const known = this.chatLifetimes.get(chatId);
    // A chat that has come back begins anew.
    if (known && !(known.signal.aborted && this.getChatById(chatId))) return known;
    const lifetime = new AbortController();
    this.chatLifetimes.set(chatId, lifetime);
    return lifetime;
  }

  private isKey(name: string): name is StateKey {
    return Object.hasOwn(this.state, name);
  }
}

function runListener(call: () => void): void {
  try {
    call();
  } catch (error) {
    // One broken subscriber must not keep the others, or the writer, from the change.
    console.error('[STATE] Listener error:', error);
  }
}

/** The returned function ends this subscription once; a later one of the same listener is left alone. */
function addListener<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  let subscribed = true;
  return () => {
    if (subscribed) listeners.delete(listener);
    subscribed = false;
  };
}

function withoutDuplicates(chats: readonly Chat[]): Chat[] {
  const seen = new Set<string>();
  return chats.filter((chat) => {
    if (seen.has(chat.id)) {
      console.warn('[STATE] Filtered duplicate chat:', chat.id);
      return false;
    }
    seen.add(chat.id);
    return true;
  });
}

export const store = new StateStore();
