/**
 * A hub for tests: a real store, the hub's real operations, and managers that do nothing but note their calls. Give it
 * the managers under test:
 *
 *   const hub = createTestHub({ chats: [createTestChat({ id: 'a' })] });
 *   hub.messageSender = new MessageSender(hub);
 */

import { selectionOperations } from '../composer/selection/selection-operations.ts';
import { conversationOperations } from '../conversation/conversation-operations.ts';
import type { Hub, HubManagers } from '../core/hub.ts';
import type { Chat, NewTimelineItem, Project, TimelineItem } from '../core/records.ts';
import { StateStore } from '../core/state-store.ts';
import { chatOperations } from '../hub/chat-operations.ts';
import { forwarders } from '../hub/forwarders.ts';
import { hubOperations } from '../hub/operations.ts';
import { HubState } from '../hub/state.ts';
import type { OutboundFrame } from '../protocol/frames.ts';
import { toImageSource } from '../ui/local-image-source.ts';

interface TestHubExtras {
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

/**
 * Arrays and objects are made anew for each call, so chats share no state unless the caller passes
 * it in. The id is the same by default: a test with several chats has to name them.
 */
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

/**
 * The id has to equal the activeProjectId that createTestHub sets, or the project would be found
 * only as the first in the list.
 */
function createProject(chats: Chat[]): Project {
  return { id: 'default', name: 'Default', chats, expanded: true, createdAt: 0, workingDir: null };
}

type Managers = Pick<Hub, keyof HubManagers | 'chatSync' | 'secrets'>;

/** The members that somebody reads: fields, and operations with a result. */
type Asked<Api> = {
  /**
   * Fields are kept, and so are functions unless their awaited result is void: both `void` and
   * `Promise<void>` drop out, while `string | undefined` stays. The square brackets stop the
   * condition from being applied to each part of a union separately.
   */
  [Member in keyof Api]-?: Api[Member] extends (...args: never[]) => infer Result
    ? // biome-ignore lint/suspicious/noConfusingVoidType: a result that may be undefined is still one
      [Awaited<Result>] extends [void]
      ? never
      : Member
    : Member;
}[keyof Api];

/** The type checker keeps this complete. An operation without a result needs no entry. */
type AnswersOf<Api> = Partial<Api> & Pick<Api, Asked<Api>>;
/**
 * Mapped over every manager's name, so a manager added to HubManagers fails to compile here until
 * it has an entry, even an empty one.
 */
type Answers = { [Name in keyof Managers]: AnswersOf<Managers[Name]> };

/** Stands for a result that would be made up: the test that gets here brings the manager or an answer of its own. */
function unanswered(): never {
  // The function is also a marker: createManager compares by identity and throws an error that
  // names the operation. This plainer message appears only when the function is called directly.
  throw new Error('The test hub has no answer');
}

/**
 * The answers look things up on the hub when they are called, so they see managers and state that
 * a test puts in later. Only `hub.calls` is read while they are built, so the hub must have that
 * list beforehand.
 */
function createAnswers(hub: TestHub): Answers {
  // Leaving out the chat means the active one, while an explicit null adds nothing and gives null.
  function append(item: NewTimelineItem, chat: Chat | null = hub.activeChat): TimelineItem | null {
    if (!chat) return null;
    chat.timeline ??= [];
    // The order of the spread matters: an item's own id wins over the made-up one, but its
    // timestamp is always replaced. An error without an id, added to a timeline of two items,
    // becomes "error-2".
    const stored = {
      id: `${item.type}-${chat.timeline.length}`,
      ...item,
      timestamp: Date.now(),
    } as TimelineItem;
    chat.timeline.push(stored);
    return stored;
  }
  const syncManager: AnswersOf<Hub['projectManager']['syncManager']> = {
    localSaveFailureCount: 0,
    saveToStorageInProgress: false,
    whenSaved: async () => {},
    loadHelperSettings: unanswered,
    saveHelperSettings: unanswered,
    ensureChatLoaded: unanswered,
    buildChatCommitMetadata: unanswered,
    buildChatSyncDescriptor: unanswered,
  };
  return {
    wsManager: {
      state: 'open',
      isStarting: false,
      // Asks the hub, not a constant, so a test that sets `hub.wsManager.state` changes this
      // answer and that of `send` together.
      get takesPrompts() {
        return hub.wsManager.state === 'open';
      },
      ws: null,
      send(frame) {
        // With the socket not open the frame is refused and left out of `hub.frames`, so that list
        // holds just what would have gone out.
        if (hub.wsManager.state !== 'open') return false;
        // Stores a copy made through JSON, as the wire would: later changes to the sender's object
        // do not reach the note, and fields that are undefined vanish. A frame that is already
        // text is parsed, so tests compare objects in both cases.
        hub.frames.push(typeof frame === 'string' ? JSON.parse(frame) : JSON.parse(JSON.stringify(frame)));
        return true;
      },
    },
    projectManager: {
      syncManager: createManager('projectManager.syncManager', syncManager, hub.calls),
      _configureDirProjectId: null,
      getSortedChats: unanswered,
      isMovingFolder: unanswered,
      treeIsKnown: true,
      getActive: () => hub.projects.find(({ id }) => id === hub.activeProjectId) ?? hub.projects[0] ?? null,
      // Uses `||` so that an empty key in the project falls back to the hub's, just as a missing
      // one does.
      getEffectiveApiKey: () => hub.projectManager.getActive()?.apiKey || hub.apiKey,
    },
    chatManager: {
      create: unanswered,
      createInProject: unanswered,
      findById: (chatId) => hub.store.getChatById(chatId),
    },
    messageRenderer: {
      finalizeThinkingInChat: () => false,
      hasStreamingThinking: unanswered,
      addCompletedTurnActionCost: unanswered,
      getCurrentActionCostMeta: unanswered,
      createFallbackProcessingStatusElement: unanswered,
      updateCompactionProgressInChat: unanswered,
      finalizeCompactionInChat: () => false,
      upsertThinkingInChat: unanswered,
      addToTimeline: append,
      ensureTimelineForChat(chat) {
        chat.timeline ??= [];
      },
      // Goes through the same append as addToTimeline, so messages really land in the chat. `void`
      // drops the stored item, as this operation has no result.
      addAgentTextMessage: (content, chat) => void append({ type: 'assistant', content }, chat),
      addErrorMessageToChat: (content, chat) => void append({ type: 'error', content }, chat),
    },
    statusManager: {
      showThinkingHeadline: unanswered,
      getTurnActionCostMeta: () => null,
      getTurnCreditsMode: () => null,
    },
    playtestPanel: {
      createElement: unanswered,
      isRunningIn: () => false,
      isRunningOnScreen: () => false,
      // Hands the chat back unchanged with no panel, so results stay with the chat that asked.
      resolvePlaytestTarget: (chatId) => ({ panelId: null, chatId }),
      resolveResultTarget: (chatId) => ({ panelId: null, chatId }),
      getLatestResultMessage: () => '',
    },
    composerFooter: {
      getModelAuthMap: unanswered,
      getComposerModelDisplayLabel: (model) => model ?? '',
      refreshModelOptions: async () => {},
    },
    settings: {
      applyAccountBalancePayload: unanswered,
      refreshActions: async () => null,
      learnChoices: async () => {},
    },
    setupFlow: {
      installCodexCliViaShellOrHelper: unanswered,
      getCodexCliBackgroundInstallPromise: () => null,
      reinstallClaudeCliViaHelper: unanswered,
      formatClaudeReinstallProgress: unanswered,
      getCodexBrowserLoginStatus: unanswered,
      isAdvancedInputCompleted: () => true,
      getAdvancedInputConnectionStatus: async () => true,
      setSelectedProvider: unanswered,
      checkClaudeInstallation: unanswered,
      getProviderStatus: unanswered,
      postHelperSetup: unanswered,
      updateCodexCliViaHelperOrShell: unanswered,
      getHelperSetup: async () => ({ success: false }),
    },
    skillsManager: {
      helperHasSkills: () => false,
      promptFieldsForProject: () => null,
      inlinePromptFor: () => null,
    },
    secrets: { persistent: true, get: () => '' },
    chatSync: { scheduleChatCommit: () => true },
    aiProviderAnalytics: { emit: unanswered },
    composerDropdowns: { applyDefaultAutoPlaytestForMode: () => false },
    diffPreview: {
      renderMessage: unanswered,
      restoreScriptViaEdge: unanswered,
      restoreLocalFile: unanswered,
    },
    dragDrop: {},
    imagePreview: {
      activeComposerHoverAnchor: null,
      // Uses the real conversion, with the server address the hub has at the time of the call.
      normalizeLocalPreviewSrc: (source) => toImageSource(source, hub.getLocalServerBaseUrl()),
    },
    messageEditor: {
      isEditing: ({ editBackup }) => Boolean(editBackup),
      isWritingScripts: () => false,
    },
    messageHandler: {
      oweResend: unanswered,
      hasPendingClaudeMissingSessionRetry: unanswered,
      cancelClaudeMissingSessionRetry: () => false,
      isClaudeFreshSessionActionReady: unanswered,
    },
    messageSender: {
      consumeLocallyFinishedStop: unanswered,
      handleSteerAccepted: unanswered,
      handleSteerRejected: unanswered,
      getLastSentOp: unanswered,
      isPreparingPrompt: () => false,
      wasLastRequestStopped: unanswered,
      getInFlightOp: () => null,
      consumePendingCodexCompact: unanswered,
      settleInFlightOp: unanswered,
      findLateTurnEnd: unanswered,
      holdQueue: unanswered,
      rewindNextTurn: unanswered,
      queueMessageForChat: unanswered,
      // With false here, isChatTurnRunning depends on the store's processing state alone.
      hasUnconfirmedTurnEnd: () => false,
      resetStopStateForReconnect: unanswered,
      isAwaitingRuntime: unanswered,
      sendContentToChat: unanswered,
      getExecutionSelection: unanswered,
    },
    modals: {},
    pendingMessageUI: {},
    planModeManager: {
      renderAskQuestion: unanswered,
      renderPlanReview: unanswered,
      renderPlanEnter: unanswered,
    },
    quorvexHarness: { handleMessage: unanswered, handleFSResponse: unanswered },
    remotePrompts: {},
    rojoManager: { running: false },
    routeRetryAutopilot: { fire: unanswered },
    settingsNav: {},
    sidebar: {},
    sidebarHoverCard: {},
    slashCommandManager: { handleKeyDown: () => false },
    taskNotificationManager: { enabled: true, soundEnabled: true },
    titlebarTabs: {},
    ttfwAnalytics: {},
  };
}

/** Notes the call of every operation, then answers it. One that has no entry has no result. */
function createManager<Api>(name: string, answers: object, calls: string[]): Api {
  // There is no trap for writing, so a function that a test assigns to a manager lands in the
  // answers and its calls are still noted. Replacing the whole manager on the hub ends the noting
  // for it.
  return new Proxy(answers, {
    get(own, member) {
      const answer: unknown = Reflect.get(own, member);
      // Fields are handed over as they are, including null. A member without an entry reads as
      // undefined and falls through to the function below, so a missing field would look like an
      // operation; AnswersOf demands an entry for each field for that reason.
      if (typeof member === 'symbol' || (answer !== undefined && typeof answer !== 'function')) return answer;
      return (...args: unknown[]) => {
        // Noted before anything can throw, so the list also shows the call that had no answer.
        calls.push(`${name}.${member}`);
        if (answer === unanswered) throw new Error(`The test hub has no answer for ${name}.${member}`);
        // `this` is the plain answers object, so an answer that called a sibling through it would
        // leave no note. Going through the hub does leave one.
        return typeof answer === 'function' ? answer.apply(own, args) : undefined;
      };
    },
  }) as Api;
}

class TestState extends HubState {
  override readonly store = new StateStore();
  override apiKey = 'test-key';
}

/**
 * Leaving out the chats gives one default chat; an empty list gives a hub with no active chat.
 */
export function createTestHub({ chats = [createTestChat()] }: TestHubOptions = {}): TestHub {
  const calls: string[] = [];
  // The operations become the hub's own properties, which lets a test overwrite any of them. Where
  // two sources share a name, the later one wins.
  const hub = Object.assign(
    new TestState(),
    hubOperations,
    forwarders,
    selectionOperations,
    chatOperations,
    conversationOperations,
    { calls, frames: [] },
  ) as unknown as TestHub;
  for (const [name, answers] of Object.entries(createAnswers(hub))) {
    // All managers write to the one array that is also `hub.calls`. To forget earlier calls, empty
    // that array; assigning a new one would leave the managers writing to the old.
    Reflect.set(hub, name, createManager(name, answers, calls));
  }
  hub.config.isTest = true;
  const selection = hub.store.get('modelSelection');
  // The spread keeps the other fields of the selection. Provider and model equal those of
  // createTestChat, so a default chat agrees with the selection.
  hub.store.set('modelSelection', { ...selection, provider: 'claude', model: 'claude-opus-5-5[1m]' });
  hub.accounts.adopt(hub.apiKey);
  hub.projects = [createProject(chats)];
  hub.activeProjectId = 'default';
  hub.store.setActiveChat(chats[0]?.id ?? null);
  return hub;
}
