/** The first `maxLength` UTF-16 units of a text, one fewer where the cut would split a character in two. */
export function cutText(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const splitsPair =
    /[\uD800-\uDBFF]/.test(text.charAt(maxLength - 1)) && /[\uDC00-\uDFFF]/.test(text.charAt(maxLength));
  return text.slice(0, splitsPair ? maxLength - 1 : maxLength);
}

/**
 * Parts of a text that stand below each other. Cuts at line breaks, which go, where there are any, else at blanks, and never
 * through a character pair.
 */
export function splitText(text: string, length: number): string[] {
  const parts: string[] = [];
  let start = 0;
  while (text.length - start > length) {
    const window = text.slice(start, start + length);
    const lineBreak = window.lastIndexOf('\n');
    const blank = window.lastIndexOf(' ');
    const cut = lineBreak > 0 ? lineBreak : blank > length / 2 ? blank + 1 : length;
    const part = cutText(text.slice(start, start + length + 1), cut);
    parts.push(part);
    start += part.length + (lineBreak > 0 ? 1 : 0);
  }
  parts.push(text.slice(start));
  return parts;
}
