/** New chats, and what the user has sent, are noted at once until a save has taken them. A crash in between gives them back. */
import { createStorageStubChat } from '../../chats/storage/chat-records.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord, readList, readText } from '../../core/outside-values.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';
import type { Chat } from '../../core/records.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';

interface Entry {
  chatId: string;
  projectId: string;
  /** The prompt; empty for a new chat itself. */
  text: string;
  sentAt: number;
  /** It was sent by an edit's Save. */
  isEdited: boolean;
}

function readNote(): Entry[] {
  return readList(getJSON(KEYS.unsavedPrompts, null))
    .filter(isRecord)
    .map(({ chatId, projectId, text, sentAt, isEdited }) => ({
      chatId: readText(chatId),
      projectId: readText(projectId),
      text: readText(text),
      sentAt: Number(sentAt) || 0,
      isEdited: isEdited === true,
    }))
    .filter(({ chatId }) => chatId);
}

/** The crash may have come between the save and the end of the note. */
function isInRecord({ timeline, editBackup, unsentPrompts }: Chat, { text, sentAt }: Entry): boolean {
  if (!text) return false;
  if (unsentPrompts?.includes(text)) return true;
  const items = [...(timeline ?? []), ...(editBackup?.deletedTimeline ?? [])];
  return items.some((item) => item.type === 'user' && item.timestamp >= sentAt && item.content === text);
}

type EntriesByChat = ChatMap<readonly Entry[]>;

export class UnsavedWork {
  private readonly unsaved: EntriesByChat;
  /** Those of earlier runs, each until its chat is opened. */
  private readonly left: EntriesByChat;

  constructor(private readonly hub: Hub) {
    this.unsaved = new ChatMap(hub, () => this.write());
    this.left = new ChatMap(hub, () => this.write());
    for (const entry of readNote()) this.add(this.left, entry);
  }

  private add(entries: EntriesByChat, entry: Entry): void {
    entries.set(entry.chatId, [...(entries.get(entry.chatId) ?? []), entry]);
  }

  private write(): void {
    const noted = [...this.left.values(), ...this.unsaved.values()].flat();
    set(KEYS.unsavedPrompts, JSON.stringify(noted));
  }

  keepNewChat(chat: Chat): void {
    this.keep(chat, '')();
  }

  /** Call the answer once the prompt stands in its chat's timeline or queue: the next save takes it. */
  keep(chat: Chat, text: string, isEdited = false): () => void {
    const projectId = findProjectByChatId(this.hub.projects, chat.id)?.id ?? '';
    const entry: Entry = { chatId: chat.id, projectId, text, sentAt: Date.now(), isEdited };
    this.add(this.unsaved, entry);
    this.write();
    return () => void this.hub.projectManager.syncManager.whenSaved().then(() => this.forget(entry));
  }

  private forget(entry: Entry): void {
    const others = this.unsaved.get(entry.chatId)?.filter((other) => other !== entry) ?? [];
    if (others.length > 0) this.unsaved.set(entry.chatId, others);
    else this.unsaved.delete(entry.chatId);
    this.write();
  }

  /** The chat was new when a crash came, so it may have no file, though the list of chats has it. */
  wasNew(chatId: string): boolean {
    return this.left.get(chatId)?.some(({ text }) => !text) ?? false;
  }

  /**
   * A chat that the list of chats lacks comes back for what was sent or begun there, with all that has reached its file.
   */
  restoreChats(): void {
    const { hub } = this;
    if (!hub.projectManager.treeIsKnown) return;
    for (const [chatId, [entry]] of this.left) {
      if (hub.store.getChatById(chatId)) continue;
      const project =
        hub.projects.find(({ id }) => id === entry?.projectId) ?? hub.projectManager.getActive();
      if (!project) continue;
      const selection = {
        provider: hub.normalizeModelProvider(hub.modelProvider),
        model: hub.selectedModel ?? '',
      };
      const chat = createStorageStubChat(chatId, { createdAt: entry?.sentAt }, selection);
      // Earlier versions noted the prompts alone, not that their chat was new.
      if (entry && !this.wasNew(chatId)) this.add(this.left, { ...entry, text: '' });
      hub.store.addChat(project.id, chat);
      hub.saveProjects();
      // Only the file knows its name.
      void hub.projectManager.syncManager
        .ensureChatLoaded(chat, project.id)
        .then(() => hub.renderProjectList());
    }
  }

  /** For a chat that is opened: what a crash has kept from its record. */
  takeBack(chat: Chat): string[] {
    const left = this.left.get(chat.id);
    if (!left || isUnwritableChat(chat)) return [];
    this.left.delete(chat.id);
    const lost = left.filter((entry) => !isInRecord(chat, entry));
    // The texts are drafts from now on. Until their chat is stored, another crash would cost them with it.
    this.keepNewChat(chat);
    return lost.flatMap((entry) => (this.continueEdit(chat, entry) ? [] : entry.text || []));
  }

  /** In its record the edit may still be open, with the first of its words. It gets them all. */
  private continueEdit(chat: Chat, { text, isEdited }: Entry): boolean {
    const { editBackup, editDraft } = chat;
    if (!isEdited || !(editBackup ?? editDraft)) return false;
    if (editBackup) editBackup.draft = text;
    else if (editDraft) editDraft.text = text;
    this.hub.projectManager.markChatDirty(chat.id);
    this.keep(chat, text, true)();
    return true;
  }
}
