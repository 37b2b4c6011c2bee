/**
 * 32-bit FNV-1a over UTF-16 units, taken whole. The parts of a text, folded one after another, give the hash of the text.
 * Its values are compared with stored ones, so it never changes.
 */
export const EMPTY_TEXT_HASH = 0x811c9dc5;

export function hashStringInto(hash: number, text: string): number {
  let state = hash;
  for (let index = 0; index < text.length; index += 1) {
    state = Math.imul(state ^ text.charCodeAt(index), 0x01000193);
  }
  return state >>> 0;
}

const SECOND_LANE_START = 0x9747b28c;

/** 64 bits in hexadecimal digits, for names that must not meet. Stored too, so it never changes either. */
export function textHash(text: string): string {
  const lanes = [EMPTY_TEXT_HASH, SECOND_LANE_START].map((start) => hashStringInto(start, text));
  return lanes.map((lane) => lane.toString(16).padStart(8, '0')).join('');
}
