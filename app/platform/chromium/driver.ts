/**
 * Lets the process that started the host look into the window and use it, as tests do. Both browser and driver speak
 * through the pipes that they already have, so no port opens; without a channel to the parent process nothing happens.
 */
import { asRecord } from '../../src/js/core/outside-values.ts';
import type { Browser } from './browser.ts';
import type { Message } from './devtools.ts';

export function acceptDriver({ browser, quit }: { browser: Promise<Browser>; quit: () => void }): void {
  if (!process.send) return;
  process.channel?.unref();
  process.on('disconnect', quit);
  let connected: ReturnType<typeof connectDriver> | null = null;
  process.on('message', async (message: Message) => {
    connected ??= browser.then(connectDriver);
    (await connected)(message);
  });
}

/** Gives the driver a session of its own, which to it looks like the whole browser. */
async function connectDriver({ devTools, session }: Browser): Promise<(message: Message) => void> {
  const { sessionId: root } = await session.send('Target.attachToBrowserTarget');
  const sessions = new Set([root]);
  devTools.intercept = (message) => {
    const { sessionId = '', method } = message;
    if (!sessions.has(sessionId)) return false;
    if (method === 'Target.attachedToTarget') {
      const { sessionId: added } = asRecord(message.params);
      if (typeof added === 'string') sessions.add(added);
    }
    const { sessionId: _root, ...unaddressed } = message;
    process.send?.(sessionId === root ? unaddressed : message);
    return true;
  };
  return (message) => devTools.write({ ...message, sessionId: message.sessionId ?? root });
}
