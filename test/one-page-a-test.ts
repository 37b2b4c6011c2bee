/**
 * Runs before each file of page tests: a test's page ends with it. What it has put off until the next frame, or for a
 * moment, is done before the next test begins: the modules that wait for it are that one's too. What its other timers
 * would still have written reaches neither the storage nor the document of the next one, whose user has yet to type.
 */
import { afterEach } from 'vitest';

/** Whoever needs more goes on for as long as there is a page. */
const MOST_FRAMES = 20;

const { setTimeout: startTimeout, clearTimeout: endTimeout, setInterval: startInterval } = window;
const { requestAnimationFrame: askForFrame, cancelAnimationFrame: cancelFrame } = window;

const frames = new Set<number>();
/** Timers without a delay. */
const moments = new Set<number>();
const timers = new Set<number>();

window.setTimeout = ((run: (...values: unknown[]) => void, delay?: number, ...values: unknown[]) => {
  const pending = delay ? timers : moments;
  const id = startTimeout(() => {
    pending.delete(id);
    run(...values);
  }, delay);
  pending.add(id);
  return id;
}) as typeof setTimeout;
window.clearTimeout = (id) => {
  for (const pending of [moments, timers]) pending.delete(Number(id));
  endTimeout(id);
};
window.setInterval = ((...timer: Parameters<typeof startInterval>) => {
  const id = startInterval(...timer);
  timers.add(id);
  return id;
}) as typeof setInterval;
window.requestAnimationFrame = (draw) => {
  const id = askForFrame((time) => {
    frames.delete(id);
    draw(time);
  });
  frames.add(id);
  return id;
};
window.cancelAnimationFrame = (id) => {
  frames.delete(id);
  cancelFrame(id);
};

function endTimers(): void {
  for (const id of timers) endTimeout(id);
  timers.clear();
}

afterEach(async () => {
  endTimers();
  for (let drawn = 0; frames.size + moments.size > 0 && drawn < MOST_FRAMES; drawn += 1) {
    await new Promise((resolve) => askForFrame(() => startTimeout(resolve)));
  }
  for (const id of frames) window.cancelAnimationFrame(id);
  for (const id of moments) window.clearTimeout(id);
  endTimers();
});
