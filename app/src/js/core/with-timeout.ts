/** Undefined when the time runs out; the work itself goes on. */
export async function withTimeout<T>(work: Promise<T>, limitMs: number): Promise<T | undefined> {
  let forgetLimit = () => {};
  const limit = new Promise<undefined>((resolve) => {
    const timer = setTimeout(() => resolve(undefined), limitMs);
    forgetLimit = () => clearTimeout(timer);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    forgetLimit();
  }
}
