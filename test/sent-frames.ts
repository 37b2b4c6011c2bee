import type { AppRun } from './app-kit.ts';

/** What the page sends over the socket from now on. */
export async function watchFrames<Frame>(run: AppRun): Promise<Frame[]> {
  const frames: Frame[] = [];
  const session = await run.page.createCDPSession();
  session.on('Network.webSocketFrameSent', ({ response }) => frames.push(JSON.parse(response.payloadData)));
  await session.send('Network.enable');
  return frames;
}
