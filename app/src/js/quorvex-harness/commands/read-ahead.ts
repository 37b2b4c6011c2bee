/** Requests that may be under way at once. Nearly all of a search's time is the wait for the helper's answers. */
const REQUESTS_AHEAD = 64;

/**
 * Each item with its answer, in order, while the next ones have been asked for already. A failure shows only when
 * its answer is awaited, so the caller sees what it would see asking one at a time.
 */
export function* readAhead<Item, Answer>(
  items: readonly Item[],
  ask: (item: Item) => Promise<Answer>,
): Generator<[item: Item, answer: Promise<Answer>]> {
  const asked: [Item, Promise<Answer>][] = [];
  for (const item of items) {
    const answer = ask(item);
    // The caller may stop before it gets here.
    answer.catch(() => {});
    asked.push([item, answer]);
    if (asked.length === REQUESTS_AHEAD) yield* asked.splice(0, 1);
  }
  yield* asked;
}
