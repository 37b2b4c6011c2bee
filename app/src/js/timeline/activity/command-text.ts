/** Commands and their outputs, cut for the places that keep and show them. Lengths count UTF-16 units. */
import { cutText } from '../../core/cut-text.ts';

/** Ends every cut command, the helper's too. */
export const COMMAND_HINT_TRUNCATION_MARKER = '\n-- … truncated';

/** Items are serialised with every save of their chat. */
export const PERSIST_COMMAND_CAP = 4096;
export const PERSIST_OUTPUT_EDGE = 4096;
export const DOM_COMMAND_CAP = 200 * 1024;
export const DOM_OUTPUT_EDGE = 100 * 1024;

/** The helper's cut may have taken part of a character more. */
const CUT_SLACK = 8;

export function capCommandText(command: string, cap = PERSIST_COMMAND_CAP): string {
  return command.length > cap ? cutText(command, cap) + COMMAND_HINT_TRUNCATION_MARKER : command;
}

/** Cuts a long output in the middle: its beginning and its end say most. */
export function capOutputText(text: string, edge = PERSIST_OUTPUT_EDGE): string {
  if (text.length <= 2 * edge) return text;
  const head = cutText(text, edge);
  // The end must not begin with the second half of a character.
  const tail = text.slice(-edge).replace(/^[\uDC00-\uDFFF]/, '');
  const left = text.length - head.length - tail.length;
  return `${head}\n... [${left} chars truncated] ...\n${tail}`;
}

/** Whether a row's command, which may have been cut, is this one. */
export function statusCommandsMatch(
  rowCommand: string | null | undefined,
  fullCommand: string | null | undefined,
): boolean {
  const known = (rowCommand ?? '').trim();
  const full = (fullCommand ?? '').trim();
  if (!known || !full) return false;
  if (known === full) return true;
  if (!known.endsWith(COMMAND_HINT_TRUNCATION_MARKER)) return false;
  const prefix = known.slice(0, -COMMAND_HINT_TRUNCATION_MARKER.length).trimEnd();
  return full.startsWith(prefix.length > CUT_SLACK ? prefix.slice(0, -CUT_SLACK) : prefix);
}
