import type { HostWebContents, HostWindow } from '../../platform/host-platform.ts';
import type { BridgeEvents } from '../../src/js/core/bridge.ts';

export type EventWindow = Pick<HostWindow, 'isDestroyed'> & {
  readonly webContents: Pick<HostWebContents, 'send' | 'isDestroyed'>;
};

/** A page is gone a moment before its window, and the framework throws at whoever speaks to it then. */
export function hasPage(window: EventWindow): boolean {
  return !window.isDestroyed() && !window.webContents.isDestroyed();
}

/** An event for a page that is gone is dropped. */
export function tellPage<Channel extends keyof BridgeEvents>(
  window: EventWindow | null,
  channel: Channel,
  payload: BridgeEvents[Channel],
): void {
  if (window && hasPage(window)) window.webContents.send(channel, payload);
}
