/** What the user has sent, noted at once until a save has taken it with its chat. A crash in between gives it back. */
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord, readList, readText } from '../../core/outside-values.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';
import type { Chat } from '../../core/records.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';

interface SentPrompt {
  chatId: string;
  projectId: string;
  text: string;
  sentAt: number;
}

function readNote(): SentPrompt[] {
  return readList(getJSON(KEYS.unsavedPrompts, null))
    .filter(isRecord)
    .map(({ chatId, projectId, text, sentAt }) => ({
      chatId: readText(chatId),
      projectId: readText(projectId),
      text: readText(text),
      sentAt: Number(sentAt) || 0,
    }));
}

/** The crash may have come between the save and the end of the note. */
function isInRecord({ timeline, editBackup, unsentPrompts }: Chat, { text, sentAt }: SentPrompt): boolean {
  if (unsentPrompts?.includes(text)) return true;
  const items = [...(timeline ?? []), ...(editBackup?.deletedTimeline ?? [])];
  return items.some((item) => item.type === 'user' && item.timestamp >= sentAt && item.content === text);
}

type PromptsByChat = ChatMap<readonly SentPrompt[]>;

export class SentPrompts {
  private readonly unsaved: PromptsByChat;
  /** Those of earlier runs, each until its chat is opened. */
  private readonly left: PromptsByChat;

  constructor(private readonly hub: Hub) {
    this.unsaved = new ChatMap(hub, () => this.write());
    this.left = new ChatMap(hub, () => this.write());
    for (const prompt of readNote()) this.add(this.left, prompt);
  }

  private add(prompts: PromptsByChat, prompt: SentPrompt): void {
    prompts.set(prompt.chatId, [...(prompts.get(prompt.chatId) ?? []), prompt]);
  }

  private write(): void {
    const noted = [...this.left.values(), ...this.unsaved.values()].flat();
    set(KEYS.unsavedPrompts, JSON.stringify(noted));
  }

  /** Call the answer once the prompt stands in its chat's timeline or queue: the next save takes it. */
  keep(chat: Chat, text: string): () => void {
    const projectId = findProjectByChatId(this.hub.projects, chat.id)?.id ?? '';
    const prompt: SentPrompt = { chatId: chat.id, projectId, text, sentAt: Date.now() };
    this.add(this.unsaved, prompt);
    this.write();
    return () => void this.hub.projectManager.syncManager.whenSaved().then(() => this.forget(prompt));
  }

  private forget(prompt: SentPrompt): void {
    const others = this.unsaved.get(prompt.chatId)?.filter((other) => other !== prompt) ?? [];
    if (others.length > 0) this.unsaved.set(prompt.chatId, others);
    else this.unsaved.delete(prompt.chatId);
    this.write();
  }

  /** A chat that was never stored is made anew for what was sent there. */
  restoreChats(): void {
    const { hub } = this;
    if (!hub.projectManager.treeIsKnown) return;
    for (const [chatId, [prompt]] of this.left) {
      if (hub.store.getChatById(chatId)) continue;
      const project =
        hub.projects.find(({ id }) => id === prompt?.projectId) ?? hub.projectManager.getActive();
      const options = { isBehind: true, isAsked: false };
      hub.chatManager.createInProject(project?.id ?? '', { id: chatId }, options);
    }
  }

  /** For a chat that is opened: what a crash has kept from its record. */
  takeBack(chat: Chat): string[] {
    const left = this.left.get(chat.id);
    if (!left || isUnwritableChat(chat)) return [];
    this.left.delete(chat.id);
    const lost = left.filter((prompt) => !isInRecord(chat, prompt));
    // Until the chat itself is stored, another crash would cost its draft too.
    for (const { text } of lost) this.keep(chat, text)();
    this.write();
    return lost.map(({ text }) => text);
  }
}
