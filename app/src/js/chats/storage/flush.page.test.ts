/*
 * Runs one flush against a stubbed shell bridge and helper that log into one shared array, so that
 * the order of draft and file writes can be compared.
 */
import { expect, test, vi } from 'vitest';
import { openSharedStorage } from '../../core/shared-storage.ts';
import { KEYS, set } from '../../core/storage.ts';
import { testChat } from '../../testing/storage-kit.ts';
import { writeStorageSnapshot } from './flush.ts';
import { EMPTY_STORE } from './known-store.ts';
import { createDefaultProject } from './project-tree.ts';
import { StorageClient } from './storage-client.ts';
import { StorePaths } from './store-paths.ts';

test('a chat is written without a prompt only when the draft that has it now is on disk', async () => {
  localStorage.clear();
  const written: string[] = [];
  vi.stubGlobal('shellBridge', {
    readPageStorage: async () => ({ changedAt: 0, entries: {} }),
    changePageStorage: async (_changedAt: number, changes: Record<string, string | null>) => {
      // As on a busy disk.
      await new Promise((resolve) => setTimeout(resolve, 100));
      // Logged only after the pause, so a commit that didn't wait for the page's storage would
      // come before it in the list.
      if (changes[KEYS.promptStash]?.includes('a door')) written.push('draft');
      return { success: true };
    },
  });
  await openSharedStorage();
  const call = async () => ({ success: true, revision: 1 });
  const commit = () => {
    written.push('file');
    return call();
  };
  const helper = { load: call, commit, recover: call, listBackups: call, delete: call, sweep: call };
  const paths = new StorePaths('/data');

  set(KEYS.promptStash, '[["chat-1","a door"]]');
  // The empty known store has no fingerprint for the chat and a null manifest, so both are
  // committed although no chat is marked dirty.
  await writeStorageSnapshot(new StorageClient(helper, {}, paths), paths, {
    projects: [{ ...createDefaultProject(), chats: [testChat('chat-1')] }],
    dirtyChatIds: new Set(),
    everything: false,
    mayDelete: true,
    known: EMPTY_STORE,
    isRemoved: () => false,
    isUrgent: () => false,
    mayReplaceManifest: async () => true,
  });
  // The first 'file' is the chat and the second the manifest, since both go through the same
  // commit.
  expect(written).toEqual(['draft', 'file', 'file']);
});
