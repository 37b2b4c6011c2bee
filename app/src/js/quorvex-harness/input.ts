import type { CommandInput } from './command.ts';

/** The input of a command when nothing is piped or redirected in. */
export function noInput(): CommandInput {
  return { text: '', present: false, position: 0 };
}

/** What a pipe, a file or a here-document delivers; the empty text is input too. */
export function inputOf(text: string, path?: string): CommandInput {
  return { text, present: true, position: 0, path };
}

/** Reads all that is left. A second call gives the empty text, so keep the answer if it is needed twice. */
export function readAll(input: CommandInput): string {
  const rest = input.position === 0 ? input.text : input.text.slice(input.position);
  input.position = input.text.length;
  return rest;
}

/** Reads up to the next line feed, which is left out, or gives `undefined` at the end of the input. */
export function readLine(input: CommandInput, terminator = '\n'): string | undefined {
  const start = input.position;
  if (start >= input.text.length) return undefined;
  const end = input.text.indexOf(terminator, start);
  input.position = end < 0 ? input.text.length : end + 1;
  return input.text.slice(start, end < 0 ? undefined : end);
}
