import type { HostIpc, HostIpcEvent } from '../host-platform.ts';

type Listener = Parameters<HostIpc['handle']>[1];

export class ChromiumIpc implements HostIpc {
  readonly #listeners = new Map<string, Listener>();

  handle(channel: string, listener: Listener): void {
    this.#listeners.set(channel, listener);
  }

  async invoke(channel: string, event: HostIpcEvent, args: unknown[]): Promise<unknown> {
    const listener = this.#listeners.get(channel);
    if (!listener) throw new Error(`No handler registered for '${channel}'`);
    return listener(event, ...args);
  }
}
