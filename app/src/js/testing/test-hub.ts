/**
 * A hub for tests: a real store, the hub's real operations, and managers that do nothing but note their calls. Give it
 * the managers under test:
 *
 *   const hub = createTestHub({ chats: [createTestChat({ id: 'a' })] });
 *   hub.messageSender = new MessageSender(hub);
 */

import { selectionOperations } from '../composer/selection/selection-operations.ts';
import { conversationOperations } from '../conversation/conversation-operations.ts';
import { ChatMap } from '../core/chat-map.ts';
import type { HubFields } from '../core/contracts/state.ts';
import type { Hub, HubManagers } from '../core/hub.ts';
import type { Chat, NewTimelineItem, Project, TimelineItem } from '../core/records.ts';
import { services } from '../core/service-settings.ts';
import { StateStore } from '../core/state-store.ts';
import { chatOperations } from '../hub/chat-operations.ts';
import { forwarders } from '../hub/forwarders.ts';
import { hubOperations } from '../hub/operations.ts';
import { HubStoreState } from '../hub/store-state.ts';
import type { OutboundFrame } from '../protocol/frames.ts';

export interface TestHubExtras {
  /** What went to the helper. */
  readonly frames: OutboundFrame[];
  /** The managers' operations that ran, such as "messageRenderer.render", but for those of managers under test. */
  readonly calls: string[];
}

/** Everything may be replaced: `hub.getEffectiveApiKey = () => ''`. */
export type TestHub = { -readonly [Member in keyof Hub]: Hub[Member] } & TestHubExtras;

export interface TestHubOptions {
  /** All in the default project; the first is the visible one. */
  chats?: Chat[];
}

export function createTestChat(fields: Partial<Chat> = {}): Chat {
  return {
    id: 'chat-1',
    title: 'New Chat',
    timeline: [],
    activities: [],
    createdAt: 1,
    updatedAt: 1,
    provider: 'claude',
    model: 'claude-opus-5-5[1m]',
    claudeSessionId: null,
    codexThreadId: null,
    codexThreadCredits: null,
    hasHistory: false,
    codexCompactedTimelineIndex: 0,
    turnCheckpoints: {},
    diffs: [],
    pathMappings: {},
    scriptTypes: {},
    sourcecontrolState: {},
    studioErrors: [],
    contextUsage: null,
    ...fields,
  };
}

function createProject(chats: Chat[]): Project {
  return { id: 'default', name: 'Default', chats, expanded: true, createdAt: 0, workingDir: null };
}

/** Fields that more than one feature works with; a test sets what else it needs. */
function createFields(hub: Hub): Partial<HubFields> {
  const { site, app } = services.prod;
  return {
    ws: null,
    wsUrl: null,
    projectDir: null,
    apiKey: 'test-key',
    config: {
      isTest: true,
      siteUrl: site,
      appUrl: app,
      edgeUrl: `${site}/edge`,
      releasesUrl: `${site}/releases`,
      claudeApiProxyEnabled: true,
    },
    codexAccountPlanRaw: '',
    customPrompt: '',
    pendingQuorvexCreditsDefaultMigration: null,
    quorvexCreditsRoutePriority: 'economy',
    autoPlaytest: false,
    codexPlaytestSubagentModel: 'auto',
    planModeEnabled: false,
    promptStash: new ChatMap(hub, () => hub.markPromptStashDirty()),
    promptStashDirtyFlag: false,
    promptStashSaveTimer: null,
    composerImageStash: new ChatMap(hub),
    messageQueues: new ChatMap(hub),
    processingStartedAt: new ChatMap(hub),
    pendingMessages: new ChatMap(hub),
    prewarmedChatIds: new Set(),
    _lastDiscordPresenceKey: '',
  };
}

/** What somebody needs an answer from. Every other operation gives nothing. */
type Answers = { [Name in keyof HubManagers | 'chatSync' | 'secrets']: Partial<Hub[Name]> };

function createAnswers(hub: TestHub): Answers {
  function append(item: NewTimelineItem, chat: Chat | null = hub.activeChat): TimelineItem | null {
    if (!chat) return null;
    chat.timeline ??= [];
    const stored = {
      id: `${item.type}-${chat.timeline.length}`,
      ...item,
      timestamp: Date.now(),
    } as TimelineItem;
    chat.timeline.push(stored);
    return stored;
  }
  return {
    wsManager: {
      state: 'open',
      ws: null,
      send(frame) {
        if (hub.wsManager.state !== 'open') return false;
        hub.frames.push(typeof frame === 'string' ? JSON.parse(frame) : JSON.parse(JSON.stringify(frame)));
        return true;
      },
    },
    projectManager: {
      treeIsKnown: true,
      getActive: () => hub.projects.find(({ id }) => id === hub.activeProjectId) ?? hub.projects[0] ?? null,
      findChatById: (chatId) => hub.store.getChatById(chatId),
      getEffectiveApiKey: () => hub.apiKey,
    },
    chatManager: { findById: (chatId) => hub.store.getChatById(chatId) },
    messageRenderer: {
      addToTimeline: append,
      ensureTimelineForChat(chat) {
        chat.timeline ??= [];
      },
      addAgentTextMessage: (content, chat) => void append({ type: 'assistant', content }, chat),
      addErrorMessageToChat: (content, chat) => void append({ type: 'error', content }, chat),
    },
    statusManager: {
      getTurnActionCostMeta: () => null,
      getTurnCreditsMode: () => null,
      addTurnActionCost: () => 0,
      completeTurnActionCost: () => 0,
    },
    playtestPanel: {
      resolveResultTarget: (chatId) => ({ panelId: null, chatId }),
      getLatestResultMessage: () => '',
    },
    composerFooter: {
      getComposerModelDisplayLabel: (model) => model ?? '',
      refreshModelOptions: async () => {},
    },
    settings: { refreshActions: async () => null },
    setupFlow: { getHelperSetup: async () => ({ success: false }) },
    skillsManager: {
      helperHasSkills: () => false,
      promptFieldsForProject: () => null,
      inlinePromptFor: () => null,
    },
    secrets: { persistent: true, get: () => '' },
    chatSync: { scheduleChatCommit: () => true },
    aiProviderAnalytics: {},
    composerDropdowns: {},
    diffPreview: {},
    dragDrop: {},
    imagePreview: {},
    messageEditor: {},
    messageHandler: {},
    messageSender: {},
    modals: {},
    pendingMessageUI: {},
    planModeManager: {},
    quorvexHarness: {},
    remotePrompts: {},
    rojoManager: {},
    routeRetryAutopilot: {},
    settingsNav: {},
    sidebar: {},
    sidebarHoverCard: {},
    slashCommandManager: {},
    taskNotificationManager: {},
    titlebarTabs: {},
    ttfwAnalytics: {},
  };
}

/** Notes the call of every operation, then answers it or gives nothing. */
function createManager(name: string, answers: object, calls: string[]): object {
  return new Proxy(answers, {
    get(own, member) {
      const answer: unknown = Reflect.get(own, member);
      if (typeof member === 'symbol' || (answer !== undefined && typeof answer !== 'function')) return answer;
      return (...args: unknown[]) => {
        calls.push(`${name}.${member}`);
        return typeof answer === 'function' ? answer.apply(own, args) : undefined;
      };
    },
  });
}

class TestState extends HubStoreState {
  override readonly store = new StateStore();
}

export function createTestHub({ chats = [createTestChat()] }: TestHubOptions = {}): TestHub {
  const calls: string[] = [];
  const hub = Object.assign(
    new TestState(),
    hubOperations,
    forwarders,
    selectionOperations,
    chatOperations,
    conversationOperations,
    { calls, frames: [] },
  ) as unknown as TestHub;
  Object.assign(hub, createFields(hub));
  for (const [name, answers] of Object.entries(createAnswers(hub))) {
    Reflect.set(hub, name, createManager(name, answers, calls));
  }
  const selection = hub.store.get('modelSelection');
  hub.store.set('modelSelection', { ...selection, provider: 'claude', model: 'claude-opus-5-5[1m]' });
  hub.projects = [createProject(chats)];
  hub.activeProjectId = 'default';
  hub.store.setActiveChat(chats[0]?.id ?? null);
  return hub;
}
