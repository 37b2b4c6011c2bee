import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { Fields } from '../peers/shared/values.ts';
import type { AppRun } from './app-kit.ts';

/** For the helper's switch `frameLog`. */
export const FRAME_LOG = 'frames.log';

/** What has reached the helper since its log was begun. The helper may be in the middle of the last line. */
export function readFrameLog({ userData }: AppRun): Fields[] {
  const wholeLines = readFileSync(join(userData, FRAME_LOG), 'utf8').split('\n').slice(0, -1);
  return wholeLines.map((line) => JSON.parse(line));
}

/** The frame with which the prompt has left, once it has. */
export function waitForPrompt(run: AppRun, prompt: string): Promise<Fields> {
  return vi.waitFor(() => {
    const frame = readFrameLog(run).find((each) => each.prompt === prompt);
    if (!frame) throw new Error(`The helper has not heard of "${prompt}"`);
    return frame;
  });
}

/** What the page sends over the socket from now on. */
export async function watchFrames<Frame>(run: AppRun): Promise<Frame[]> {
  const frames: Frame[] = [];
  const session = await run.page.createCDPSession();
  session.on('Network.webSocketFrameSent', ({ response }) => frames.push(JSON.parse(response.payloadData)));
  await session.send('Network.enable');
  return frames;
}
