/**
 * Runs before each file of page tests: a test's page ends with it. What its timers would still have written reaches
 * neither the storage nor the document of the next one.
 */
import { afterEach } from 'vitest';

const started = new Set<number>();
const { setTimeout: startTimeout, setInterval: startInterval } = window;

window.setTimeout = ((...timer: Parameters<typeof startTimeout>) => {
  const id = startTimeout(...timer);
  started.add(id);
  return id;
}) as typeof setTimeout;
window.setInterval = ((...timer: Parameters<typeof startInterval>) => {
  const id = startInterval(...timer);
  started.add(id);
  return id;
}) as typeof setInterval;

afterEach(() => {
  for (const id of started) clearTimeout(id);
  started.clear();
});
