import type { Shell } from '../command.ts';
import { splitLines } from '../text.ts';

/** Small enough that the work on one batch never holds the page, large enough that the pauses cost nothing. */
const BATCH_UNITS = 8_192;

/** The lines of a text (as `splitLines` gives them) in batches, between which the page gets its turn. */
export async function* lineBatches(
  shell: Shell,
  text: string,
  keepsReturns = shell.trust.outputIsUsed,
): AsyncGenerator<string[]> {
  for (let start = 0; start < text.length; ) {
    await shell.yieldToUI();
    const lineFeed = text.indexOf('\n', start + BATCH_UNITS);
    const end = lineFeed < 0 ? text.length : lineFeed + 1;
    yield splitLines(text.slice(start, end), keepsReturns);
    start = end;
  }
}

/** What `write` makes of each line, joined. */
export async function rewriteLines(
  shell: Shell,
  text: string,
  write: (line: string) => string,
): Promise<string> {
  let output = '';
  for await (const lines of lineBatches(shell, text)) output += lines.map(write).join('');
  return output;
}

/** A text in blocks of whole characters, whatever its lines are. */
export async function* characterBlocks(shell: Shell, text: string): AsyncGenerator<string> {
  for (let start = 0; start < text.length; ) {
    await shell.yieldToUI();
    const cut = start + BATCH_UNITS;
    const end = (text.codePointAt(cut - 1) ?? 0) > 0xffff ? cut + 1 : cut;
    yield text.slice(start, end);
    start = end;
  }
}
