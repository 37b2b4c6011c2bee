/** Reads a JSON answer whose `content` may be many megabytes, which parsing in one piece would hold the page for. */
import type { LongText } from '../../core/contracts/chats.ts';
import { WorkSlices } from '../storage/work-slices.ts';

const CONTENT_START = /"content"\s*:\s*"/;
const STEP_BYTES = 256_000;

async function* textsOf(response: Response): AsyncGenerator<string> {
  const reader = response.body?.getReader();
  const decoder = new TextDecoder();
  const slices = new WorkSlices();
  for (let next = await reader?.read(); next?.value; next = await reader?.read()) {
    for (let start = 0; start < next.value.length; start += STEP_BYTES) {
      if (slices.isOver) await slices.next();
      yield decoder.decode(next.value.subarray(start, start + STEP_BYTES), { stream: true });
    }
  }
}

/** Within a JSON string: where its closing quote stands, else where the last whole character or escape ends. */
function endOfWholePart(text: string): number {
  let index = 0;
  while (index < text.length && text[index] !== '"') {
    const escapeLength = text[index + 1] === 'u' ? 6 : 2;
    const next = index + (text[index] === '\\' ? escapeLength : 1);
    if (next > text.length) break;
    index = next;
  }
  return index;
}

/** The answer's text with an empty `content`, and what that field held. Throws a `SyntaxError` where that is no JSON. */
export async function readLongAnswer(
  response: Response,
): Promise<{ text: string; content: LongText | null }> {
  let before = '';
  let rest = '';
  let content: string[] | null = null;
  for await (const text of textsOf(response)) {
    rest += text;
    if (!content) {
      const start = CONTENT_START.exec(rest);
      if (!start) continue;
      before = rest.slice(0, start.index + start[0].length);
      rest = rest.slice(before.length);
      content = [];
    }
    // Once the closing quote is reached, it stays at the front and nothing more is taken.
    const end = endOfWholePart(rest);
    content.push(String(JSON.parse(`"${rest.slice(0, end)}"`)));
    rest = rest.slice(end);
  }
  return { text: before + rest, content };
}
