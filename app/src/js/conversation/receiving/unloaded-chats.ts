import type { Hub } from '../../core/hub.ts';
import { findProjectByChatId } from '../../core/project-of-chat.ts';

/**
 * A turn may go on in a chat whose file hasn't been read yet: the page was loaded again meanwhile. Its frames wait for the
 * file, in their order, because their handlers build on what the chat holds: its rows, its turns and its session.
 */
export class UnloadedChats {
  private readonly waiting = new Map<string, (() => void)[]>();

  constructor(private readonly hub: Hub) {}

  /** Handles the frame at once, unless its chat has to be read first. */
  handleOnceLoaded(chatId: string | null, handle: () => void): void {
    const frames = this.waiting.get(chatId ?? '');
    if (frames) frames.push(handle);
    else if (chatId && this.hub.store.getChatById(chatId)?._storageState === 'stub') {
      this.waiting.set(chatId, [handle]);
      void this.release(chatId);
    } else handle();
  }

  private async release(chatId: string): Promise<void> {
    await this.load(chatId);
    const frames = this.waiting.get(chatId) ?? [];
    this.waiting.delete(chatId);
    for (const handle of frames) {
      try {
        handle();
      } catch (error) {
        // One broken frame must not keep the others from arriving.
        console.error('Could not handle a frame that had waited for its chat:', error);
      }
    }
  }

  /** When the file can't be read, the frames go into what stands in for the chat, which is never written. */
  private async load(chatId: string): Promise<void> {
    const { projects, projectManager } = this.hub;
    const project = findProjectByChatId(projects, chatId);
    const chat = project?.chats.find(({ id }) => id === chatId);
    if (!project || !chat) return;
    try {
      await projectManager.syncManager.ensureChatLoaded(chat, project.id);
    } catch (error) {
      console.error('[STORAGE] Could not load the chat of a frame:', chatId, error);
    }
  }
}
