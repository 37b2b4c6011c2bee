/** A test hub with the real sender and handler, for whoever follows turns. Install fake timers first. */
import { MessageHandler } from '../conversation/receiving/message-handler.ts';
import { MessageSender } from '../conversation/sending/message-sender.ts';
import type { InboundFrame } from '../protocol/frames.ts';
import { createTestChat, createTestHub } from './test-hub.ts';

export function createTurnKit() {
  const chat = createTestChat({ id: 'a' });
  const hub = createTestHub({ chats: [chat] });
  hub.messageHandler = new MessageHandler(hub);
  hub.messageSender = new MessageSender(hub);

  /** A frame for the open chat, unless it names another. */
  function receive(type: InboundFrame['type'], fields: object = {}): void {
    const chatId = hub.store.get('activeChatId') ?? '';
    const stamp = hub.messageSender.getInFlightOp(chatId)?.clientSentAtMs;
    hub.messageHandler.handle({
      type,
      session_id: chatId,
      client_sent_at_ms: stamp,
      ...fields,
    } as InboundFrame);
  }
  return {
    hub,
    chat,
    receive,
    send: (prompt = 'build') => hub.messageSender.sendContentToChat(prompt, chat),
  };
}

export type TurnKit = ReturnType<typeof createTurnKit>;
