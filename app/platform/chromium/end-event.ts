import type { EventEmitter } from 'node:events';

/** Announces an end; false when a listener has put it off. */
export function mayEnd(emitter: EventEmitter, name: 'close' | 'before-quit'): boolean {
  const event = new Event(name, { cancelable: true });
  emitter.emit(name, event);
  return !event.defaultPrevented;
}

/** In the framework's order: first the application is asked, then each window, and any of them calls the quit off. */
export function mayQuit(app: EventEmitter, windows: Iterable<EventEmitter>): boolean {
  return mayEnd(app, 'before-quit') && [...windows].every((window) => mayEnd(window, 'close'));
}
