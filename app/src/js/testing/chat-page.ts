/** Two chats with the real list, frame handler and cards: for tests from a frame to what the user sees. */
import { PlaytestPanel } from '../cards/playtest/playtest-panel.ts';
import { MessageHandler } from '../conversation/receiving/message-handler.ts';
import { PendingMessageUI } from '../conversation/sending/message-queue.ts';
import { MessageSender } from '../conversation/sending/message-sender.ts';
import type { Chat } from '../core/records.ts';
import type { InboundFrame } from '../protocol/frames.ts';
import { StatusManager } from '../timeline/activity/status-manager.ts';
import { MessageRenderer } from '../timeline/list/message-renderer.ts';
import { el } from '../ui/dom.ts';
import { createTestChat, createTestHub } from './test-hub.ts';

export class ChatPage {
  /** On screen at first. */
  readonly a = createTestChat({ id: 'a' });
  readonly b = createTestChat({ id: 'b' });
  readonly hub = createTestHub({ chats: [this.a, this.b] });
  readonly list = el('div', { id: 'messages' });
  private prompts = 0;

  constructor() {
    const { hub } = this;
    document.body.append(el('div', { id: 'chat-messages-scroll' }, this.list));
    hub.getLocalServerBaseUrl = () => location.origin;
    hub.statusManager = new StatusManager(hub);
    hub.playtestPanel = new PlaytestPanel(hub);
    hub.messageRenderer = new MessageRenderer(hub);
    hub.pendingMessageUI = new PendingMessageUI(hub);
    hub.messageHandler = new MessageHandler(hub);
    hub.messageSender = new MessageSender(hub);
  }

  startTurn(chat: Chat): void {
    this.prompts += 1;
    this.hub.addToTimeline({ type: 'user', content: `Prompt ${this.prompts}` }, chat);
    this.hub.startProcessingChat(chat.id);
  }

  /** Without a chat the frame names none. */
  receive(chat: Chat | null, type: InboundFrame['type'], fields: object = {}): void {
    this.hub.messageHandler.handle({ type, session_id: chat?.id, ...fields } as InboundFrame);
  }

  show(chat: Chat): void {
    this.hub.store.setActiveChat(chat.id);
    this.hub.messageRenderer.render();
  }

  all(selector: string): HTMLElement[] {
    return [...this.list.querySelectorAll<HTMLElement>(selector)];
  }

  texts(selector: string): string[] {
    return this.all(selector).map((element) => element.textContent.trim());
  }

  close(): void {
    // A turn that went on would put its "Working" row into the next test's list.
    for (const { id } of [this.a, this.b]) this.hub.stopProcessingChat(id);
    document.body.replaceChildren();
  }
}
