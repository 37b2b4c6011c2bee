/** Reads the text of a file that may hold secrets: the parser's own message quotes the text, and messages are logged. */
export function parsePrivateJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('The file is not valid JSON');
  }
}
