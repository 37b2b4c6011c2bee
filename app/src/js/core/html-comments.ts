/** Replaces each `<!-- … -->`; one that never ends stays as it is. */
export function replaceHtmlComments(text: string, replacement: string): string {
  // Behind the last end, each opening would be followed to the end of the text in vain.
  const end = text.lastIndexOf('-->') + '-->'.length;
  return text.slice(0, end).replace(/<!--[\s\S]*?-->/g, replacement) + text.slice(end);
}
