/** The tree of projects in its stored forms: the manifest, which only refers to the chats, and lists with whole chats. */
import { isRecord } from '../../core/outside-values.ts';
import type { Chat, Project } from '../../core/records.ts';
import { buildChatPreview } from './chat-preview.ts';
import {
  type CurrentSelection,
  createStorageStubChat,
  normalizeChatForRuntime,
  text,
  textOrNull,
  time,
} from './chat-records.ts';
import type { StorePaths } from './store-paths.ts';

type Fields = Readonly<Record<string, unknown>>;

/**
 * Both members are called while a tree is being read, before the finished list is returned, so a
 * callback can't rely on finding the new projects in place yet.
 */
export interface TreeContext {
  selection: () => CurrentSelection;
  /** Told of each chat that should be written anew. */
  markDirty: (chatId: string) => void;
}

/**
 * Builds a fresh object on each call, so its chat list can be filled without touching another
 * caller's.
 */
export function createDefaultProject(): Project {
  return { id: 'default', name: 'Default', chats: [], expanded: true, createdAt: 0, workingDir: null };
}

/** The manifest's text. Account keys never enter it. */
export function serializeManifest(projects: readonly Project[], paths: StorePaths): string {
  // Each field is named here one by one, so a new project field gets lost on saving until it is
  // added. That is also how `apiKey` stays out while `hasOwnKey` is kept.
  const manifest = {
    version: 2,
    projects: projects.map((project) => ({
      id: project.id,
      name: project.name,
      expanded: project.expanded,
      createdAt: project.createdAt,
      workingDir: project.id === 'default' ? null : project.workingDir || null,
      customPrompt: project.customPrompt,
      hasOwnKey: project.hasOwnKey,
      scriptAuthors: project.scriptAuthors,
      chatRefs: project.chats.map((chat) => chatReference(chat, paths.chat(project.id, chat.id))),
    })),
  };
  // Fields that are undefined, such as an unset `branchedFrom`, vanish from the text, while null
  // ones stay.
  return JSON.stringify(manifest, null, 2);
}

/**
 * Ids use `||`, so an empty one is stored as null; the credits use `??`, so a balance of 0 stays 0
 * and only a missing one becomes null.
 */
function chatReference(chat: Chat, file: string) {
  return {
    id: chat.id,
    file,
    title: chat.title,
    createdAt: chat.createdAt,
    updatedAt: chat.updatedAt,
    provider: chat.provider,
    model: chat.model,
    claudeSessionId: chat.claudeSessionId || null,
    codexThreadId: chat.codexThreadId || null,
    codexThreadCredits: chat.codexThreadCredits ?? null,
    hasHistory: Boolean(chat.hasHistory),
    codexCompactedTimelineIndex: chat.codexCompactedTimelineIndex || 0,
    turnCheckpoints: chat.turnCheckpoints ?? {},
    branchedFrom: chat.branchedFrom || undefined,
    isRenamed: chat.isRenamed,
    previewText: buildChatPreview(chat),
  };
}

/** Throws for anything but a manifest of this form. */
export function projectsFromStorageManifest(manifest: unknown, context: TreeContext): Project[] {
  // The version must be the number 2; the string "2" throws as well. An empty project list passes
  // and yields just the built-in project.
  if (!isRecord(manifest) || manifest.version !== 2 || !Array.isArray(manifest.projects)) {
    throw new Error('Split manifest missing or invalid version');
  }
  return normalizeProjectsForRuntime(manifest.projects, context);
}

/** A project list of any version, completed by the built-in project. */
export function normalizeProjectsForRuntime(stored: readonly unknown[], context: TreeContext): Project[] {
  const projects = stored.filter(isRecord).map((project) => readProject(project, context));
  // Goes to the front only when missing; a stored default project keeps its place in the list.
  if (!projects.some(({ id }) => id === 'default')) projects.unshift(createDefaultProject());
  return projects;
}

function readProject(stored: Fields, context: TreeContext): Project {
  // Takes out the raw chat lists and the fields that are checked below, so that the spread can't
  // carry in a value of the wrong type. Fields unknown to this code stay in `fields` and survive
  // the reading.
  const { chatRefs, chats, apiKey, hasOwnKey, customPrompt, ...fields } = stored;
  const id = text(stored.id, 'unknown');
  // The spread comes first so that the checked values after it win. Only an explicit false
  // collapses a project; a missing `expanded` opens it.
  const project: Project = {
    ...fields,
    id,
    name: text(stored.name, id === 'default' ? 'Default' : 'Unnamed Project'),
    chats: readChats(stored, context),
    expanded: stored.expanded !== false,
    createdAt: time(stored.createdAt, 0),
    workingDir: id === 'default' ? null : textOrNull(stored.workingDir),
  };
  if (typeof apiKey === 'string' && apiKey) project.apiKey = apiKey;
  if (typeof hasOwnKey === 'boolean') project.hasOwnKey = hasOwnKey;
  // An empty prompt and null are both kept as stored, unlike an empty key, which is dropped.
  if (typeof customPrompt === 'string' || customPrompt === null) project.customPrompt = customPrompt;
  deduplicateProjectChats(project);
  return project;
}

/**
 * References win: whole chats are read only if no reference with a usable id is left. Stubs are
 * never marked dirty, only whole chats that normalizing has changed.
 */
function readChats(stored: Fields, context: TreeContext): Chat[] {
  const selection = context.selection();
  const readStub = (id: string, reference: Fields) => createStorageStubChat(id, reference, selection);
  const references = recordsOf(stored.chatRefs).flatMap((reference) => {
    const id = textOrNull(reference.id);
    return id ? readStub(id, reference) : [];
  });
  if (references.length > 0) return references;
  return recordsOf(stored.chats).map((chat) => {
    const id = text(chat.id, 'unknown');
    // A tree that was saved while its chats weren't loaded: they are still in their files.
    if (chat._storageState) return readStub(id, { ...chat, previewText: chat._sidebarPreviewText });
    const read = normalizeChatForRuntime(id, chat, selection);
    if (read.changed) context.markDirty(read.chat.id);
    return read.chat;
  });
}

function recordsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

function deduplicateProjectChats(project: Project): void {
  const seen = new Set<string>();
  const { chats } = project;
  // The first chat with an id stays and order is kept: a, b, a becomes a, b, and `removed` is 3 -
  // 2 = 1.
  project.chats = chats.filter(({ id }) => {
    const first = !seen.has(id);
    seen.add(id);
    if (!first) console.warn(`[STORAGE] Removing duplicate chat from ${project.name}:`, id);
    return first;
  });
  const removed = chats.length - project.chats.length;
  if (removed > 0) console.warn(`[STORAGE] Removed ${removed} duplicates from ${project.name}`);
}
