/*
 * Builds the text of `printf` by walking the format piece by piece: plain stretches have their
 * escapes resolved, and each directive takes its arguments from one shared cursor and is formatted
 * as text or number, then padded. The text is returned as output or, after `-v`, stored in a shell
 * variable. Numbers and directives that can't be read are refused, which ends the command before
 * either happens.
 */
import type { CommandHandler } from '../command.ts';
import { resolveEscapes } from '../escapes.ts';
import { MAX_WORD_LENGTH } from '../limits.ts';
import { refuse, result } from '../results.ts';
import { byteLength, capStringBytes } from '../text.ts';
import { TextWork } from './text-work.ts';

/**
 * Either a directive or a run without `%`. The kind is undefined for a plain run but empty for a
 * `%` at the very end, and the two are told apart by that.
 */
const DIRECTIVE = /%([-+ 0]*)(\*|\d*)(?:\.(\*|\d*))?l*([\s\S]?)|[^%]+/g;

const RADIX: Readonly<Record<string, number>> = { d: 10, i: 10, u: 10, o: 8, x: 16, X: 16 };

/** The format is used again while arguments are left. */
export const runPrintf: CommandHandler = async (shell, args) => {
  const variable = args[0] === '-v' ? args[1] : undefined;
  const rest = args.slice(variable === undefined ? 0 : 2);
  const [format = '', ...values] = rest[0] === '--' ? rest.slice(1) : rest;
  const work = new TextWork(shell, 'printf');
  let used = 0;
  const next = () => values[used++] ?? '';
  let output = '';
  // One pass runs even without arguments, the missing ones being empty. `used > 0` ends the loop
  // for a format that takes none, which would otherwise repeat forever.
  do {
    for (const [text, flags = '', width = '', precision, kind] of format.matchAll(DIRECTIVE)) {
      if (kind === undefined) output += resolveEscapes(text, 'format');
      else if (kind === '%') output += '%';
      else {
        // Zeros in front are dropped, or `.08` would be read as octal and refused. Each `*` takes
        // its argument before the value does: `%*d` with 5 and 42 gives three blanks and 42.
        const sizeOf = (size: string) => Number(readInteger(size === '*' ? next() : size.replace(/^0+/, '')));
        const columns = sizeOf(width);
        const digits = precision === undefined ? undefined : sizeOf(precision);
        if (Math.max(Math.abs(columns), digits ?? 0) > MAX_WORD_LENGTH) refuse(`printf ${text}`);
        const isNumber = !'sbc'.includes(kind);
        const value = isNumber ? formatNumber(kind, next(), flags, digits) : formatText(kind, next(), digits);
        output += pad(value, columns, isNumber ? flags : flags.replaceAll('0', ''));
      }
      work.checkSize(output.length);
      if (work.due(text.length)) await work.pause();
    }
  } while (used > 0 && used < values.length);
  if (variable === undefined) return result(output);
  shell.env.set(variable, output);
  return result();
};

function formatText(kind: string, value: string, precision: number | undefined): string {
  if (kind === '') return refuse('printf with a lone %');
  // Two code units are enough to hold one whole character outside the basic plane.
  if (kind === 'c') return [...value.slice(0, 2)][0] ?? '';
  const text = kind === 'b' ? resolveEscapes(value, 'echo') : value;
  return precision === undefined ? text : capStringBytes(text, precision);
}

function formatNumber(kind: string, value: string, flags: string, precision: number | undefined): string {
  const radix = RADIX[kind];
  if (radix === undefined && kind !== 'f') return refuse(`printf %${kind}`);
  const number = radix === undefined ? Number(value) : readInteger(value);
  const isUnsigned = !'dif'.includes(kind);
  if (Number.isNaN(number) || (isUnsigned && number < 0)) return refuse(`printf %${kind} of '${value}'`);
  // Only `f` yields a plain number, with six decimals by default; integers stay bigints, so large
  // ones keep every digit.
  const digits =
    typeof number === 'number'
      ? Math.abs(number).toLocaleString('en-US', fixedDigits(precision ?? 6))
      : (number < 0 ? -number : number).toString(radix).padStart(precision ?? 0, '0');
  const sign = number < 0 ? '-' : isUnsigned ? '' : (/\+/.exec(flags) ?? / /.exec(flags) ?? [''])[0];
  return sign + (kind === 'X' ? digits.toUpperCase() : digits);
}

function fixedDigits(count: number) {
  return {
    useGrouping: false,
    minimumFractionDigits: count,
    maximumFractionDigits: count,
    roundingMode: 'halfEven',
  } as const;
}

function readInteger(text: string): bigint {
  const [, sign, digits] = /^\s*([-+]?)(0[xX][\da-fA-F]+|0[0-7]*|[1-9]\d*|)$/.exec(text) ?? [];
  if (digits === undefined) return refuse(`printf of '${text.slice(0, 40)}' as a number`);
  // `010` becomes `0o10`, which is 8; a single `0` stays, and empty text counts as 0.
  return BigInt(digits.replace(/^0(?=\d)/, '0o')) * (sign === '-' ? -1n : 1n);
}

function pad(text: string, width: number, flags: string): string {
  const missing = width === 0 ? 0 : Math.max(0, Math.abs(width) - byteLength(text));
  if (width < 0 || flags.includes('-')) return text + ' '.repeat(missing);
  if (!flags.includes('0')) return ' '.repeat(missing) + text;
  // Zeros go behind the sign: -5 in four columns is `-005`.
  return text.replace(/^[-+ ]?/, (sign) => sign + '0'.repeat(missing));
}
