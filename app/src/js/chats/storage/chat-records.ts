/** Reads projects and chats of any earlier version into the records that the page works with. */
import { migrateLegacyContextWindowActivities } from '../../composer/context-window/context-window.ts';
import { isRecord, readList } from '../../core/outside-values.ts';
import type {
  Chat,
  EditBackup,
  EditDraft,
  PromptText,
  ProviderId,
  ScriptRevert,
  TimelineItem,
} from '../../core/records.ts';
import { compactDiffTimelineItem, enforceDiffRollbackCap } from '../../models/diff-storage.ts';
import { findSavedModel, normalizeModelProvider } from '../../models/model-catalog.ts';
import { endCutOffTurn, isEndedRuntimeSetup } from '../../timeline/turns/leftovers.ts';

type Fields = Readonly<Record<string, unknown>>;

/** What a chat without provider or model runs on. */
export interface CurrentSelection {
  provider: ProviderId;
  model: string;
}

export const text = (value: unknown, fallback: string): string =>
  typeof value === 'string' && value ? value : fallback;
export const time = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : fallback;
export const textOrNull = (value: unknown): string | null =>
  typeof value === 'string' && value ? value : null;
const booleanOrNull = (value: unknown): boolean | null => (typeof value === 'boolean' ? value : null);

/** Every record is kept unchecked, since any version of ours may have written it. Other values are dropped. */
function listOf<Entry extends object>(value: unknown): Entry[] {
  return Array.isArray(value) ? value.filter((entry): entry is Entry => isRecord(entry)) : [];
}

function isMap<Value>(value: unknown): value is Record<string, Value> {
  return isRecord(value);
}

function mapOf<Value>(value: unknown): Record<string, Value> {
  return isMap<Value>(value) ? value : {};
}

/** The fields that the list of chats knows without their files. */
function summaryOf(stored: Fields, selection: CurrentSelection) {
  const createdAt = time(stored.createdAt, Date.now());
  return {
    title: text(stored.title, 'New Chat'),
    createdAt,
    updatedAt: time(stored.updatedAt, createdAt),
    provider: stored.provider ? normalizeModelProvider(stored.provider) : selection.provider,
    // A model's former name is replaced on reading, so that the new one is no change of the chat when it is opened.
    model: findSavedModel(stored.model) ?? text(stored.model, selection.model),
    claudeSessionId: textOrNull(stored.claudeSessionId),
    codexThreadId: textOrNull(stored.codexThreadId),
    codexThreadCredits: booleanOrNull(stored.codexThreadCredits),
    hasHistory: Boolean(stored.hasHistory),
    codexCompactedTimelineIndex: Number(stored.codexCompactedTimelineIndex) || 0,
    turnCheckpoints: mapOf(stored.turnCheckpoints),
  };
}

/** A chat of which only the entry in the manifest has been read. */
export function createStorageStubChat(id: string, reference: Fields, selection: CurrentSelection): Chat {
  const branchedFrom = textOrNull(reference.branchedFrom);
  return {
    id,
    ...summaryOf(reference, selection),
    timeline: null,
    activities: null,
    diffs: [],
    pathMappings: {},
    scriptTypes: {},
    sourcecontrolState: {},
    studioErrors: [],
    contextUsage: null,
    ...(branchedFrom && { branchedFrom }),
    ...(reference.isRenamed === true && { isRenamed: true }),
    _storageState: 'stub',
    _sidebarPreviewText: text(reference.previewText, 'No messages'),
  };
}

/** Earlier versions stored the words alone. */
function readUnsentPrompts(stored: unknown): PromptText[] {
  const prompts = readList(stored).map((entry, index) =>
    typeof entry === 'string' ? { id: `earlier-${index}`, text: entry } : entry,
  );
  return listOf(prompts);
}

/**
 * A steer that nobody has heard goes to the composer with the rest of the queue, as the user was editing it. Pictures are
 * kept in the timeline only.
 */
function takeBackQueuedSteers(chat: Chat): void {
  const { timeline, unsentPrompts = [], editDraft } = chat;
  const isTakenBack = (item: TimelineItem) =>
    item.type === 'user' && !item.images?.length && unsentPrompts.some(({ id }) => id === item.id);
  const edited = editDraft && timeline?.filter(({ type }) => type === 'user')[editDraft.messageIndex];
  if (edited && isTakenBack(edited)) {
    chat.unsentPrompts = unsentPrompts.map(({ id, text }) => ({
      id,
      text: id === edited.id ? editDraft.text : text,
    }));
    chat.editDraft = undefined;
  }
  if (timeline?.some(isTakenBack)) chat.timeline = timeline.filter((item) => !isTakenBack(item));
}

/**
 * A whole chat as it was stored, with everything that this version doesn't know. `changed` says that it got smaller and
 * should be written anew.
 */
export function normalizeChatForRuntime(
  id: string,
  stored: Fields,
  selection: CurrentSelection,
): { chat: Chat; changed: boolean } {
  const { _storageState, _sidebarPreviewText, _sidebarPreviewCache, _storageError, ...fields } = stored;
  const chat: Chat = {
    ...fields,
    id,
    ...summaryOf(stored, selection),
    timeline: listOf<TimelineItem>(stored.timeline).filter((item) => !isEndedRuntimeSetup(item)),
    activities: listOf(stored.activities),
    diffs: listOf(stored.diffs),
    pathMappings: mapOf(stored.pathMappings),
    scriptTypes: mapOf(stored.scriptTypes),
    sourcecontrolState: mapOf(stored.sourcecontrolState),
    studioErrors: Array.isArray(stored.studioErrors) ? stored.studioErrors : [],
    contextUsage: isRecord(stored.contextUsage) ? stored.contextUsage : null,
    ...('unsentPrompts' in stored && { unsentPrompts: readUnsentPrompts(stored.unsentPrompts) }),
    ...('editBackup' in stored && { editBackup: readEditBackup(stored.editBackup, selection) }),
    ...('editDraft' in stored && { editDraft: readEditDraft(stored.editDraft) }),
  };
  takeBackQueuedSteers(chat);
  const { hasOpenTurn } = chat;
  if (hasOpenTurn) {
    delete chat.hasOpenTurn;
    endCutOffTurn(chat.timeline ?? []);
  }
  migrateLegacyContextWindowActivities(chat, { fallbackProvider: chat.provider, fallbackModel: chat.model });
  return { chat, changed: shrinkChat(chat) || Boolean(hasOpenTurn) };
}

function readEditDraft(stored: unknown): EditDraft | undefined {
  if (!isRecord(stored) || typeof stored.messageIndex !== 'number' || typeof stored.text !== 'string') return;
  return { messageIndex: stored.messageIndex, text: stored.text };
}

function readEditBackup(stored: unknown, selection: CurrentSelection): EditBackup | undefined {
  if (!isRecord(stored) || typeof stored.messageIndex !== 'number') return undefined;
  const paths = (value: unknown) => (Array.isArray(value) ? value.map(String) : []);
  const codex = isRecord(stored.codexRewind) ? summaryOf(stored.codexRewind, selection) : undefined;
  return {
    messageIndex: stored.messageIndex,
    draft: typeof stored.draft === 'string' ? stored.draft : undefined,
    deletedTimeline: listOf(stored.deletedTimeline),
    deletedDiffs: listOf(stored.deletedDiffs),
    unrestoredScripts: paths(stored.unrestoredScripts),
    ...(isMap<ScriptRevert>(stored.reverts) && { reverts: stored.reverts }),
    wasPlanning: stored.wasPlanning === true,
    previousModel: text(stored.previousModel, ''),
    previousContextUsage: isRecord(stored.previousContextUsage) ? stored.previousContextUsage : null,
    previousActivities: listOf(stored.previousActivities),
    codexRewind: codex && {
      codexThreadId: codex.codexThreadId,
      hasHistory: codex.hasHistory,
      codexCompactedTimelineIndex: codex.codexCompactedTimelineIndex,
      updatedAt: codex.updatedAt,
    },
  };
}

function shrinkChat(chat: Chat): boolean {
  const compacted = (chat.timeline ?? []).filter(compactDiffTimelineItem).length > 0;
  return enforceDiffRollbackCap(chat) || compacted;
}
