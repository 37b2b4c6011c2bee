const lastJobs = new Map<string, Promise<unknown>>();

/** Runs the jobs of one key (a file, an installation) one after another, in the order in which they came. */
export function inOrder<T>(key: string, job: () => T | Promise<T>): Promise<T> {
  const previous = lastJobs.get(key) ?? Promise.resolve();
  const current = previous.then(job, job);
  const forget = () => {
    if (lastJobs.get(key) === current) lastJobs.delete(key);
  };
  lastJobs.set(key, current);
  current.then(forget, forget);
  return current;
}
