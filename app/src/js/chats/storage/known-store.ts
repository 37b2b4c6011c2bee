import type { Project } from '../../core/records.ts';
import type { WrittenTexts } from './json-writer.ts';
import type { ChatTarget, StorePaths } from './store-paths.ts';

export interface KnownChat {
  persistedChatTarget: ChatTarget;
  /**
   * Hash of the text last committed, and fingerprint of the chat as it was then. Absent while it isn't sure what the
   * file holds.
   */
  persistedChatHash?: string;
  persistedChatFingerprint?: string;
  /** Kept only for what the last save has written: a chat whose turn streams is written again in a moment. */
  written?: WrittenTexts;
}

/** What the store holds, as far as this page has read or written it. What is missing in it is news to the page. */
export interface KnownStore {
  projectIds: ReadonlySet<string>;
  /** The stored chats, each by the path of its file. */
  persistedChatFiles: ReadonlyMap<string, KnownChat>;
  /** Null makes the next save commit the manifest whatever it holds. */
  persistedManifestJson: string | null;
}

/** Whether a chat was removed on purpose. That the tree lacks it says nothing. */
export type IsRemoved = (chatId: string) => boolean;

export const EMPTY_STORE: KnownStore = {
  projectIds: new Set(),
  persistedChatFiles: new Map(),
  persistedManifestJson: null,
};

/** What the store is known to hold after reading the manifest that gave these projects. */
export function storeOfTree(projects: readonly Project[], paths: StorePaths): KnownStore {
  const chats = projects.flatMap((project) =>
    project.chats.map((chat): [string, KnownChat] => [
      paths.chat(project.id, chat.id),
      { persistedChatTarget: { kind: 'chat', project_id: project.id, chat_id: chat.id } },
    ]),
  );
  return {
    projectIds: new Set(projects.map(({ id }) => id)),
    persistedChatFiles: new Map(chats),
    persistedManifestJson: null,
  };
}
