/**
 * A chat that goes to its end lays out its last blocks of text first. Those further up follow above them, picture by
 * picture: all at once, a long reply would hold up the press that opens its chat.
 */
import { afterPaint } from '../../ui/after-paint.ts';
import { changeAboveEnd } from '../../ui/chat-scroll.ts';

/** Paragraphs, lists, tables and code: as many as fill a window of common height with single lines. */
const BLOCKS_AT_ONCE = 20;

/** For messages that aren't on the page yet. */
export function showFromItsEnd(messages: ParentNode): void {
  const above = [...messages.querySelectorAll('.message-content.md > *')].reverse().slice(BLOCKS_AT_ONCE);
  for (const block of above) block.classList.add('hidden');
  showNext(above);
}

function showNext(above: readonly Element[]): void {
  if (above.length === 0) return;
  afterPaint(() => {
    if (!above[0]?.isConnected) return;
    changeAboveEnd(() => {
      for (const block of above.slice(0, BLOCKS_AT_ONCE)) block.classList.remove('hidden');
    });
    showNext(above.slice(BLOCKS_AT_ONCE));
  });
}
