import type { CommandHandler, CommandInput } from '../command.ts';
import { readLine } from '../input.ts';
import { result } from '../results.ts';
import { Options } from './options.ts';

export const runRead: CommandHandler = (shell, args, input) => {
  const syntax = { known: 'r d p s t', valued: 'd p t a n N u i', ordered: true };
  const options = new Options('read', args, syntax).refuseUnknown();
  const terminator = (options.value('d') ?? '\n').charAt(0) || '\0';
  const raw = options.has('r');
  const line = raw ? readLine(input, terminator) : readContinuedLine(input, terminator);
  const named = options.operands.length > 0;
  const names = named ? options.operands : ['REPLY'];
  const separators = named ? (shell.env.get('IFS') ?? ' \t\n') : '';
  // An escaped character is one unit with its backslash, and so never a separator.
  const units = line?.match(raw ? /[\s\S]/g : /\\?[\s\S]/g) ?? [];
  const fields = splitFields(units, separators, names.length);
  for (const [index, name] of names.entries()) {
    const field = fields[index] ?? '';
    // `find "$PWD" | while read f` goes over Windows paths too.
    const isPath = /^[A-Za-z]:\\\w/.test(field);
    shell.env.set(name, raw || isPath ? field : field.replace(/\\([\s\S]?)/g, '$1'));
  }
  // Bash fails at a last line without its line end, which loops then drop; here it counts.
  return result('', '', line === undefined ? 1 : 0);
};

function readContinuedLine(input: CommandInput, terminator: string): string | undefined {
  let line = readLine(input, terminator);
  while (line?.endsWith('\\') && line.replaceAll('\\\\', '').endsWith('\\')) {
    line = line.slice(0, -1) + (readLine(input, terminator) ?? '');
  }
  return line;
}

/** The last field takes the rest of the line as it stands. Blanks among the separators count once for each run. */
function splitFields(units: readonly string[], separators: string, count: number): string[] {
  const isSeparator = (index: number) => units[index]?.length === 1 && separators.includes(units[index]);
  const isBlank = (index: number) => isSeparator(index) && /[ \t\n]/.test(units[index] ?? '');
  let end = units.length;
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
    fields.push(units.slice(start, takesRest ? end : fieldEnd).join(''));
  }
  return fields;
}
