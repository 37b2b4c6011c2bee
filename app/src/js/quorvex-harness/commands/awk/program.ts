import { resolveEscapes } from '../../escapes.ts';
import { compilePattern, sedRegexToPattern } from '../../patterns/regex.ts';

/** One rule of the program as text; without `action` it stood without braces. */
export interface RuleText {
  readonly pattern: string;
  readonly action?: string;
}

interface AwkLine {
  readonly line: string;
  /** Counted from 1 over the whole input. */
  readonly nr: number;
  readonly nf: number;
  readonly fields: readonly string[];
}

export type LineTest = (line: AwkLine) => boolean;

/** The text to print, or nothing. */
export type LineAction = (line: AwkLine) => string | undefined;

/** A program that is refused; the message says what is not supported. */
export class ProgramError extends Error {
  override readonly name = 'ProgramError';
}

export function awkSplitRules(program: string): RuleText[] {
  const rules: RuleText[] = [];
  let index = 0;
  while (index < program.length) {
    if (/[; \t\n]/.test(program.charAt(index))) {
      index++;
      continue;
    }
    const patternEnd = findPatternEnd(program, index);
    const pattern = program.slice(index, patternEnd).trim();
    if (program[patternEnd] === '{') {
      const actionEnd = findActionEnd(program, patternEnd + 1);
      rules.push({
        pattern,
        action: program
          .slice(patternEnd + 1, actionEnd)
          .replace(/[;\s]+$/, '')
          .trimStart(),
      });
      index = actionEnd + 1;
    } else {
      if (pattern !== '') rules.push({ pattern });
      index = patternEnd;
    }
  }
  return rules;
}

/** Index of the `{`, `;` or line end that ends the pattern; those inside a regular expression don't. */
function findPatternEnd(program: string, start: number): number {
  let index = start;
  while (index < program.length && !/[{;\n]/.test(program.charAt(index))) {
    index = program[index] === '/' ? skipQuoted(program, index) : index + 1;
  }
  return index;
}

/** Index of the `}` that belongs to an opening brace right before `start`. */
function findActionEnd(program: string, start: number): number {
  let depth = 1;
  let index = start;
  while (index < program.length) {
    const character = program[index];
    if (character === '{') depth++;
    if (character === '}' && --depth === 0) break;
    index = character === '"' ? skipQuoted(program, index) : index + 1;
  }
  return index;
}

/** Index after the next unescaped character like the one at `start`, or the end of the text. */
function skipQuoted(text: string, start: number): number {
  let index = start + 1;
  while (index < text.length && text[index] !== text[start]) index += text[index] === '\\' ? 2 : 1;
  return Math.min(index + 1, text.length);
}

export function awkCompilePattern(pattern: string): LineTest {
  if (pattern === '') return () => true;
  if (pattern === 'BEGIN' || pattern === 'END') throw new ProgramError('BEGIN/END blocks are not supported');
  const alternatives = pattern.split('||').map((terms) => terms.split('&&').map(compileTerm));
  return (line) => alternatives.some((terms) => terms.every((applies) => applies(line)));
}

const COMPARISONS: ReadonlyMap<string, (left: number, right: number) => boolean> = new Map([
  ['==', (left, right) => left === right],
  ['!=', (left, right) => left !== right],
  ['>=', (left, right) => left >= right],
  ['<=', (left, right) => left <= right],
  ['>', (left, right) => left > right],
  ['<', (left, right) => left < right],
]);

function compileTerm(text: string): LineTest {
  const term = text.trim();
  if (isExpression(term)) {
    const regex = compilePattern(sedRegexToPattern(term.slice(1, -1), true));
    return ({ line }) => regex.test(line);
  }
  const [, variable, operator = '', digits] = /^(NR|NF)[ \t]*([=!<>]=|[<>])[ \t]*(\d+)$/.exec(term) ?? [];
  const compare = COMPARISONS.get(operator);
  if (!compare) throw new ProgramError(`unsupported pattern: ${term}`);
  const number = Number(digits);
  return ({ nr, nf }) => compare(variable === 'NR' ? nr : nf, number);
}

/** One expression between slashes. A range, `/from/,/to/`, must not pass for a long one that never matches. */
function isExpression(term: string): boolean {
  if (term.length < 2 || !term.startsWith('/') || !term.endsWith('/')) return false;
  let inBrackets = false;
  for (let index = 1; index < term.length - 1; index++) {
    const character = term[index];
    if (character === '\\') index++;
    else if (character === '[') inBrackets = true;
    else if (character === ']') inBrackets = false;
    else if (character === '/' && !inBrackets) return false;
  }
  return true;
}

export function awkCompileAction(action: string): LineAction {
  if (action === '') return () => undefined;
  if (!/^print(?!\w)/.test(action))
    throw new ProgramError(`unsupported action: ${/^\S*/.exec(action)?.[0] ?? ''}`);
  const list = action.slice('print'.length).trim();
  if (list === '') return ({ line }) => line;
  const values = readPrintList(list);
  return (line) => {
    // The line isn't made by `join`: a text that hostile lists make huge must not be laid out in memory before it is
    // refused.
    let text = '';
    for (const value of values) text += value(line);
    return text;
  };
}

type PrintValue = (line: AwkLine) => string;

/** What to print one after another; a comma prints a blank. */
function readPrintList(list: string): PrintValue[] {
  const values: PrintValue[] = [];
  let index = 0;
  while (index < list.length) {
    const character = list.charAt(index);
    if (character === ' ' || character === '\t') index++;
    else if (character === ',') {
      values.push(() => ' ');
      index++;
    } else if (character === '"') {
      const { text, end } = readString(list, index);
      values.push(() => text);
      index = end;
    } else {
      const token = readToken(list, index);
      values.push(printValue(token));
      index += token.length;
    }
  }
  return values;
}

/** A string may lack its closing quote. */
function readString(list: string, start: number): { text: string; end: number } {
  const end = skipQuoted(list, start);
  const [, source = ''] = /^"((?:\\[\s\S]|[^"\\])*)/.exec(list.slice(start, end)) ?? [];
  const known = source.replace(/\\([\s\S])/g, (pair, escaped) =>
    /[abfnrtvx0-7\\]/.test(escaped) ? pair : escaped,
  );
  return { text: resolveEscapes(known, 'format'), end };
}

function readToken(list: string, start: number): string {
  const tokens = /\$\d*|NR|NF|\d+(?:\.\d+)?/y;
  tokens.lastIndex = start;
  const token = tokens.exec(list)?.[0];
  if (token === '$') throw new ProgramError('unsupported field reference');
  if (token !== undefined) return token;
  const near = Array.from(list.slice(start, start + 24))
    .slice(0, 12)
    .join('');
  throw new ProgramError(`unsupported print argument near: ${near}`);
}

function printValue(token: string): PrintValue {
  if (token === 'NR') return ({ nr }) => String(nr);
  if (token === 'NF') return ({ nf }) => String(nf);
  if (!token.startsWith('$')) return () => String(Number(token));
  const field = Number(token.slice(1));
  return ({ line, fields }) => (field === 0 ? line : (fields[field - 1] ?? ''));
}
