/**
 * Reads a JSON answer whose `content` may be many megabytes. That field never becomes a string: parsing it in one piece
 * would hold the page, and in many pieces the garbage collector would.
 */
import { WorkSlices } from '../storage/work-slices.ts';

const CONTENT_START = /"content"\s*:\s*"/;
/** The browser compresses on the page's thread, as much at once as it is given: this takes about a millisecond. */
export const STEP_BYTES = 64_000;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

/** Slice by slice: a reader of the blob's stream may wait for ever in a busy browser. */
export async function* stepsOf(blob: Blob): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  for (let start = 0; start < blob.size; start += STEP_BYTES) {
    yield new Uint8Array(await blob.slice(start, start + STEP_BYTES).arrayBuffer());
  }
}

/** Finds the closing quote in the inside of a JSON string and what follows it; the end when there is none. */
async function findClosingQuote(json: Blob): Promise<number> {
  const slices = new WorkSlices();
  let passed = 0;
  let index = 0;
  for await (const step of stepsOf(json)) {
    for (; index < step.length; index += step[index] === BACKSLASH ? 2 : 1) {
      if (step[index] === QUOTE) return passed + index;
    }
    // An escape may reach into the next step.
    index -= step.length;
    passed += step.length;
    if (slices.isOver) await slices.next();
  }
  return passed;
}

/** The answer's text with an empty `content`, and what stood between that field's quotes, still escaped. */
export async function readLongAnswer(response: Response): Promise<{ text: string; content: Blob | null }> {
  const answer = await response.blob();
  // One character for each byte. The fields before the content are short.
  const head = new TextDecoder('latin1').decode(await answer.slice(0, STEP_BYTES).arrayBuffer());
  const field = CONTENT_START.exec(head);
  if (!field) return { text: await answer.text(), content: null };
  const start = field.index + field[0].length;
  const end = start + (await findClosingQuote(answer.slice(start)));
  const text = await new Blob([answer.slice(0, start), answer.slice(end)]).text();
  return { text, content: answer.slice(start, end) };
}
