/**
 * A chat that goes to its end lays out first what is seen there. Texts further up follow above it, picture by picture:
 * all at once, a long reply would hold up the press that opens its chat.
 */
import { afterPaint } from '../../ui/after-paint.ts';
import { changeAboveEnd } from '../../ui/chat-scroll.ts';
import { colourCodeOf } from '../code-colours.ts';

/** Blocks of text (paragraphs, lists, tables, code) that follow within one picture. */
const BLOCKS_IN_SLICE = 40;
/** No line is lower than this, or holds more characters of prose. */
const LINE = { height: 20, length: 250 } as const;

/** For messages that aren't on the page yet. */
export function showFromItsEnd(messages: ParentNode): void {
  // The composer covers some of it, so the chat doesn't run out of text before its upper edge.
  let room = window.innerHeight;
  const blocks = [...messages.querySelectorAll('.message-content.md > *')].reverse();
  const above = blocks.filter((block) => {
    room -= getLeastHeight(block);
    return room < 0;
  });
  colourCodeOf(blocks.slice(0, blocks.length - above.length));
  if (above.length < BLOCKS_IN_SLICE) return;
  for (const block of above) block.classList.add('hidden');
  showNext(above);
}

function getLeastHeight(block: Element): number {
  const { textContent: text } = block;
  const lines = block.matches('pre') ? text.split('\n').length - 1 : text.length / LINE.length;
  return LINE.height * Math.max(1, Math.floor(lines));
}

function showNext(above: readonly Element[]): void {
  afterPaint(() => {
    if (!above[0]?.isConnected) return;
    changeAboveEnd(() => {
      for (const block of above.slice(0, BLOCKS_IN_SLICE)) block.classList.remove('hidden');
    });
    showNext(above.slice(BLOCKS_IN_SLICE));
  });
}
