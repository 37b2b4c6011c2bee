import type { CommandHandler } from '../command.ts';
import { readLine } from '../input.ts';
import { result } from '../results.ts';
import { Options } from './options.ts';

export const runRead: CommandHandler = (shell, args, input) => {
  // A backslash is a character like any other, with `-r` and without: paths of Windows are full of them.
  const syntax = { known: 'r d p s t', valued: 'd p t a n N u i', ordered: true };
  const options = new Options('read', args, syntax).refuseUnknown();
  const terminator = (options.value('d') ?? '\n').charAt(0) || '\0';
  const line = readLine(input, terminator);
  const named = options.operands.length > 0;
  const names = named ? options.operands : ['REPLY'];
  const separators = named ? (shell.env.get('IFS') ?? ' \t\n') : '';
  const fields = splitFields(line ?? '', separators, names.length);
  for (const [index, name] of names.entries()) shell.env.set(name, fields[index] ?? '');
  // Bash fails at a last line without its line end, which loops then drop; here it counts.
  return result('', '', line === undefined ? 1 : 0);
};

/** The last field takes the rest of the line as it stands. Blanks among the separators count once for each run. */
function splitFields(line: string, separators: string, count: number): string[] {
  const isSeparator = (index: number) => line.charAt(index) !== '' && separators.includes(line.charAt(index));
  const isBlank = (index: number) => isSeparator(index) && /[ \t\n]/.test(line.charAt(index));
  let end = line.length;
  while (isBlank(end - 1)) end--;
  let at = 0;
  while (isBlank(at)) at++;
  const fields: string[] = [];
  while (at < end && fields.length < count) {
    const start = at;
    while (at < end && !isSeparator(at)) at++;
    const fieldEnd = at;
    while (isBlank(at)) at++;
    if (isSeparator(at)) at++;
    while (isBlank(at)) at++;
    const takesRest = fields.length === count - 1 && at < end;
    fields.push(line.slice(start, takesRest ? end : fieldEnd));
  }
  return fields;
}
