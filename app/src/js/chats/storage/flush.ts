/** Writes what changed since the last save: the chats' files first, then the manifest that refers to them. */
import type { Chat, Project } from '../../core/records.ts';
import { whenStorageIsKept } from '../../core/shared-storage.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { encodeJson } from './json-writer.ts';
import type { IsRemoved, KnownChat, KnownStore } from './known-store.ts';
import { serializeManifest } from './project-tree.ts';
import { computeChatFingerprint, serializeChatForStorage, storedRecord } from './serialize-chat.ts';
import type { StorageClient } from './storage-client.ts';
import type { ChatTarget, StorePaths } from './store-paths.ts';
import { WorkSlices } from './work-slices.ts';

export interface FlushRequest {
  projects: readonly Project[];
  /** Chats that are serialised even if they seem unchanged. */
  dirtyChatIds: ReadonlySet<string>;
  everything: boolean;
  /** False while a damaged store hasn't been written anew: a file may be all that is left of a chat. */
  mayDelete: boolean;
  known: KnownStore;
  isRemoved: IsRemoved;
  isUrgent: () => boolean;
  /** Runs before the manifest is replaced, with the chats as they are stored by then; false keeps the stored one. */
  mayReplaceManifest: (chats: KnownStore['persistedChatFiles']) => Promise<boolean>;
}

export interface FlushResult {
  known: KnownStore;
  committed: boolean;
  /** The stored manifest holds more than the page's tree: someone else wrote it, or the tree has lost chats. */
  manifestIsStale: boolean;
  lastFlushLargestChatChars: number;
}

interface Entry {
  path: string;
  target: ChatTarget;
  chat: Chat;
}

function compareWithStore(
  paths: StorePaths,
  { projects, known, isRemoved }: Pick<FlushRequest, 'projects' | 'known' | 'isRemoved'>,
) {
  const entries = projects.flatMap((project) =>
    project.chats.map(
      (chat): Entry => ({
        path: paths.chat(project.id, chat.id),
        target: { kind: 'chat', project_id: project.id, chat_id: chat.id },
        chat,
      }),
    ),
  );
  const listed = new Set(entries.map(({ path }) => path));
  const stale = [...known.persistedChatFiles].filter(([path]) => !listed.has(path));
  return {
    entries,
    stale,
    hasLostChats: stale.some(([, { persistedChatTarget: target }]) => !isRemoved(target.chat_id)),
  };
}

export async function writeStorageSnapshot(
  client: StorageClient,
  paths: StorePaths,
  request: FlushRequest,
): Promise<FlushResult> {
  const { known, projects } = request;
  // The chats are compared before the first pause: the manifest describes them at one moment.
  const manifest = serializeManifest(projects, paths);
  const projectIds = new Set(projects.map(({ id }) => id));
  const { entries, stale, hasLostChats } = compareWithStore(paths, request);
  if (hasLostChats) console.error('[STORAGE] The tree lacks chats that nobody has removed');

  const chats = new Map<string, KnownChat>();
  let failures = 0;
  const slices = new WorkSlices(request.isUrgent);
  let lastFlushLargestChatChars = 0;

  for (const { path, target, chat } of entries) {
    if (slices.isOver) await slices.next();
    const { written: writtenBefore, ...before } = known.persistedChatFiles.get(path) ?? {
      persistedChatTarget: target,
    };
    chats.set(path, before);
    // What isn't loaded holds nothing that its file doesn't hold.
    if (isUnwritableChat(chat)) continue;
    try {
      const fingerprint = computeChatFingerprint(chat);
      const mayHaveChanged =
        request.everything ||
        request.dirtyChatIds.has(chat.id) ||
        before.persistedChatFingerprint !== fingerprint;
      if (!mayHaveChanged) continue;
      const { chatJson, chatHash, length, written } = await serializeChatForStorage(
        chat,
        slices,
        writtenBefore,
      );
      lastFlushLargestChatChars = Math.max(lastFlushLargestChatChars, length);
      if (chatHash !== before.persistedChatHash) {
        // A prompt that has gone from the record back to the composer stands in the page's storage alone.
        await whenStorageIsKept();
        const result = await client.commitWithRecovery(target, chatJson);
        if (!result.success) throw new Error(result.error);
      }
      chats.set(path, {
        persistedChatTarget: target,
        persistedChatHash: chatHash,
        persistedChatFingerprint: fingerprint,
        written,
      });
    } catch (error) {
      console.error('[STORAGE] Chat write failed:', path, error);
      failures += 1;
      // The write may have arrived all the same, so nothing is sure about the file.
      chats.set(path, { persistedChatTarget: target });
    }
  }

  if (manifest !== known.persistedManifestJson || hasLostChats) {
    const written =
      !hasLostChats && (await request.mayReplaceManifest(chats))
        ? await client.commitWithRecovery({ kind: 'manifest' }, encodeJson(manifest))
        : null;
    if (!written?.success) {
      if (written) console.error('[STORAGE] Manifest write failed:', written.error);
      else console.warn('[STORAGE] The stored manifest stays as it is for now');
      // A refused write may be in the store all the same: its answer can have been lost.
      const mayBeStored = written ? projectIds : [];
      return {
        lastFlushLargestChatChars,
        known: {
          projectIds: new Set([...known.projectIds, ...mayBeStored]),
          persistedChatFiles: new Map([...chats, ...stale]),
          persistedManifestJson: null,
        },
        committed: false,
        manifestIsStale: hasLostChats || written?.code === 'STORAGE_STALE_REVISION',
      };
    }
  }

  if (failures > 0) {
    console.warn(`[STORAGE] Flush committed with ${failures} failed chat write(s); will retry`);
  }
  const mayDelete = request.mayDelete && failures === 0;
  for (const [path, chat] of stale) {
    // A file that isn't deleted now stays on record, so that a later save deletes it.
    if (!mayDelete || !(await deleteStaleChat(client, path, chat))) chats.set(path, chat);
  }
  return {
    lastFlushLargestChatChars,
    known: { projectIds, persistedChatFiles: chats, persistedManifestJson: manifest },
    committed: failures === 0,
    manifestIsStale: false,
  };
}

async function deleteStaleChat(
  client: StorageClient,
  path: string,
  { persistedChatTarget }: KnownChat,
): Promise<boolean> {
  const result = await client.deleteStorageFile(persistedChatTarget);
  if (!result.success) console.error('[STORAGE] Failed to delete stale chat file:', path, result.error);
  return result.success;
}

/**
 * What a flush would write, all at once and past the helper: the page won't live to hear any answer. False when the
 * manifest wasn't among it.
 */
export function handOverSnapshot(
  client: StorageClient,
  paths: StorePaths,
  request: Pick<FlushRequest, 'projects' | 'dirtyChatIds' | 'known' | 'isRemoved' | 'mayDelete'>,
  mayReplaceManifest: boolean,
): boolean {
  const { known, dirtyChatIds } = request;
  const { entries, stale, hasLostChats } = compareWithStore(paths, request);
  for (const { path, target, chat } of entries) {
    if (isUnwritableChat(chat)) continue;
    if (
      dirtyChatIds.has(chat.id) ||
      known.persistedChatFiles.get(path)?.persistedChatFingerprint !== computeChatFingerprint(chat)
    ) {
      client.handOver(target, storedRecord(chat));
    }
  }
  if (!mayReplaceManifest || hasLostChats) return false;
  // A manifest that seems unchanged is handed over too: a running save may be about to write a list that has been taken
  // back since.
  client.handOver({ kind: 'manifest' }, JSON.parse(serializeManifest(request.projects, paths)));
  if (request.mayDelete)
    for (const [, { persistedChatTarget }] of stale) client.handOver(persistedChatTarget, null);
  return true;
}
