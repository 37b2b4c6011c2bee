/** What the user has sent, noted at once until a save has taken it with its chat. A crash in between gives it back. */
import { joinBeforeDraft } from '../../composer/prompt-drafts.ts';
import { ChatMap } from '../../core/chat-map.ts';
import type { Hub } from '../../core/hub.ts';
import { isRecord, readList, readText } from '../../core/outside-values.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';
import type { Chat } from '../../core/records.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';

interface SentPrompt {
  chatId: string;
  projectId: string;
  text: string;
}

function readNote(): SentPrompt[] {
  return readList(getJSON(KEYS.unsavedPrompts, null))
    .filter(isRecord)
    .map(({ chatId, projectId, text }) => ({
      chatId: readText(chatId),
      projectId: readText(projectId),
      text: readText(text),
    }))
    .filter(({ chatId, text }) => chatId && text);
}

export class SentPrompts {
  private readonly unsaved: ChatMap<readonly SentPrompt[]>;
  /** Those of the run before, until the stored chats are known. */
  private left = readNote();

  constructor(private readonly hub: Hub) {
    this.unsaved = new ChatMap(hub, () => this.write());
  }

  /** Call the answer once the prompt stands in its chat's timeline or queue: the next save takes it. */
  keep(chat: Chat, text: string): () => void {
    const projectId = findProjectByChatId(this.hub.projects, chat.id)?.id ?? '';
    const prompt: SentPrompt = { chatId: chat.id, projectId, text };
    this.unsaved.set(chat.id, [...(this.unsaved.get(chat.id) ?? []), prompt]);
    this.write();
    return () => void this.hub.projectManager.syncManager.whenSaved().then(() => this.forget(prompt));
  }

  private forget(prompt: SentPrompt): void {
    const others = this.unsaved.get(prompt.chatId)?.filter((other) => other !== prompt) ?? [];
    if (others.length > 0) this.unsaved.set(prompt.chatId, others);
    else this.unsaved.delete(prompt.chatId);
    this.write();
  }

  private write(): void {
    set(KEYS.unsavedPrompts, JSON.stringify([...this.left, ...[...this.unsaved.values()].flat()]));
  }

  /** A prompt that was stored after all only repeats its chat's last one, and such a draft goes when the chat is opened. */
  giveBack(): void {
    const { hub, left } = this;
    if (left.length === 0 || !hub.projectManager.treeIsKnown) return;
    this.left = [];
    for (const chatId of new Set(left.map((prompt) => prompt.chatId))) {
      const prompts = left.filter((prompt) => prompt.chatId === chatId);
      const chat = hub.store.getChatById(chatId) ?? this.makeAnew(chatId, prompts[0]?.projectId);
      if (!chat) continue;
      const texts = prompts.map(({ text }) => text);
      hub.stashPromptDraft(chatId, joinBeforeDraft(texts, hub.promptStash.get(chatId) ?? ''));
      // Until the chat itself is stored, another crash would cost the draft too.
      for (const text of texts) this.keep(chat, text)();
    }
    hub.savePromptStash();
    this.write();
  }

  private makeAnew(chatId: string, projectId: string | undefined): Chat | null {
    const { hub } = this;
    const project = hub.projects.find(({ id }) => id === projectId) ?? hub.projectManager.getActive();
    return hub.chatManager.createInProject(
      project?.id ?? '',
      { id: chatId },
      { isBehind: true, isAsked: false },
    );
  }
}
