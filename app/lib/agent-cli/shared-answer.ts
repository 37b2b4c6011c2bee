export interface SharedAnswer<T> {
  /** A copy, so that nobody changes what others get. */
  get(): Promise<T>;
  /** The next one to ask gets a new answer, whatever is known or under way. */
  forget(): void;
}

/** An answer that takes long to find: whoever asks meanwhile shares it, and whoever asks within its life gets it again. */
export function shareAnswer<T extends object>(
  find: () => Promise<T>,
  lifeMs: (answer: T) => number = () => 0,
): SharedAnswer<T> {
  let latest: { answer: Promise<T>; endsAt: number } | undefined;

  function start() {
    const started = { answer: find(), endsAt: Number.POSITIVE_INFINITY };
    started.answer.then(
      (answer) => {
        started.endsAt = Date.now() + lifeMs(answer);
      },
      () => {
        started.endsAt = 0;
      },
    );
    return started;
  }

  return {
    async get() {
      if (!latest || Date.now() >= latest.endsAt) latest = start();
      return { ...(await latest.answer) };
    },
    forget() {
      latest = undefined;
    },
  };
}
