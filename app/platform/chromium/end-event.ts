import type { EventEmitter } from 'node:events';

/** Announces an end; false when a listener has put it off. */
export function mayEnd(emitter: EventEmitter, name: 'close' | 'before-quit'): boolean {
  const event = new Event(name, { cancelable: true });
  emitter.emit(name, event);
  return !event.defaultPrevented;
}
