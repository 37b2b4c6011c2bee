/** Longest stretch of work before the page gets its turn: most of a frame at 60 Hz stays free. */
const SLICE_MS = 10;

/**
 * A function that lets the event loop run once the last turn is long enough ago, and is cheap otherwise. It goes by
 * messages, since timers slow down to one a second while the window is hidden.
 */
export function createYieldController(): () => Promise<void> {
  let sliceStart = performance.now();
  return async () => {
    if (performance.now() - sliceStart < SLICE_MS) return;
    await nextTask();
    sliceStart = performance.now();
  };
}

function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    // A channel of its own each time: an open one would keep a Node process alive.
    const { port1, port2 } = new MessageChannel();
    port1.addEventListener('message', () => {
      port1.close();
      resolve();
    });
    port1.start();
    port2.postMessage(null);
  });
}
