import { leadingInteger } from '../text.ts';

export type SearchCommand = 'grep' | 'rg';

export interface SearchOptions {
  lineNumbers: boolean;
  /** Asked for by an option: what rg numbers by default stays bare when it reads a pipe. */
  lineNumbersExplicit: boolean;
  ignoreCase: boolean;
  fixedStrings: boolean;
  /** Patterns are taken as they stand, without the conversion of grep's basic ones. */
  extendedRegex: boolean;
  quiet: boolean;
  invertMatch: boolean;
  filesWithMatches: boolean;
  filesWithoutMatch: boolean;
  onlyMatching: boolean;
  countOnly: boolean;
  wordMatch: boolean;
  globs: string[];
  beforeContext: number;
  afterContext: number;
  /** Selected lines per file; 0 is no limit. */
  maxCount: number;
  filenameMode: 'automatic' | 'always' | 'never';
}

export interface SearchRequest {
  options: SearchOptions;
  patterns: string[];
  targets: string[];
}

function defaultOptions(command: SearchCommand): SearchOptions {
  return {
    lineNumbers: command === 'rg',
    lineNumbersExplicit: false,
    ignoreCase: false,
    fixedStrings: false,
    extendedRegex: command === 'rg',
    quiet: false,
    invertMatch: false,
    filesWithMatches: false,
    filesWithoutMatch: false,
    onlyMatching: false,
    countOnly: false,
    wordMatch: false,
    globs: [],
    beforeContext: 0,
    afterContext: 0,
    maxCount: 0,
    filenameMode: 'automatic',
  };
}

const setLineNumbers = (lineNumbers: boolean) => ({ lineNumbers, lineNumbersExplicit: true });

const FLAGS: ReadonlyMap<string, Partial<SearchOptions>> = new Map<string, Partial<SearchOptions>>([
  ['-n', setLineNumbers(true)],
  ['-N', setLineNumbers(false)],
  ['-i', { ignoreCase: true }],
  ['-E', { extendedRegex: true, fixedStrings: false }],
  ['-F', { fixedStrings: true }],
  ['-q', { quiet: true }],
  ['-v', { invertMatch: true }],
  ['-l', { filesWithMatches: true, filesWithoutMatch: false }],
  ['-L', { filesWithoutMatch: true, filesWithMatches: false }],
  ['-o', { onlyMatching: true }],
  ['-c', { countOnly: true }],
  ['-w', { wordMatch: true }],
  ['-H', { filenameMode: 'always' }],
  ['-h', { filenameMode: 'never' }],
]);

const LONG_FLAGS: ReadonlyMap<string, string> = new Map([
  ['--line-number', '-n'],
  ['--no-line-number', '-N'],
  ['--ignore-case', '-i'],
  ['--extended-regexp', '-E'],
  ['--fixed-strings', '-F'],
  ['--quiet', '-q'],
  ['--silent', '-q'],
  ['--invert-match', '-v'],
  ['--files-with-matches', '-l'],
  ['--files-without-match', '-L'],
  ['--only-matching', '-o'],
  ['--count', '-c'],
  ['--word-regexp', '-w'],
  ['--with-filename', '-H'],
  ['--no-filename', '-h'],
]);

/** Applies an option without a value, or a group of letters. What isn't known has no effect. */
export function applySearchFlag(options: SearchOptions, argument: string): void {
  const letters = /^-[A-Za-z]+$/.test(argument) ? [...argument.slice(1)] : [];
  const flags = letters.length > 0 ? letters.map((letter) => `-${letter}`) : [LONG_FLAGS.get(argument) ?? ''];
  for (const flag of flags) Object.assign(options, FLAGS.get(flag));
}

/** The long forms whose value follows an equals sign. */
const LONG_VALUE_OPTIONS: ReadonlyMap<string, string> = new Map([
  ['--regexp', '-e'],
  ['--glob', '-g'],
  ['--max-count', '-m'],
  ['--after-context', '-A'],
  ['--before-context', '-B'],
  ['--context', '-C'],
]);

const TAKES_NEXT_ARGUMENT = /^(?:-[egmABC]|--regexp|--glob)$/;

interface ValueOption {
  option: string;
  value: string | undefined;
  /** The value was the argument after the option. */
  separate: boolean;
}

function readValueOption(command: SearchCommand, argument: string, next?: string): ValueOption | undefined {
  if (TAKES_NEXT_ARGUMENT.test(argument)) {
    return { option: LONG_VALUE_OPTIONS.get(argument) ?? argument, value: next, separate: true };
  }
  const equals = argument.indexOf('=');
  const long = equals < 0 ? undefined : LONG_VALUE_OPTIONS.get(argument.slice(0, equals));
  if (long) return { option: long, value: argument.slice(equals + 1), separate: false };
  const attached = /^-[mABC]\d+$/.test(argument) || (command === 'rg' && argument.startsWith('-g'));
  return attached ? { option: argument.slice(0, 2), value: argument.slice(2), separate: false } : undefined;
}

/** Options and operands in any order; without `-e` the first operand is the pattern. */
export function parseSearchArgs(command: SearchCommand, args: readonly string[]): SearchRequest {
  const request: SearchRequest = { options: defaultOptions(command), patterns: [], targets: [] };
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (argument === '--') {
      request.targets.push(...args.slice(index + 1));
      break;
    }
    if (!argument.startsWith('-') || argument === '-') {
      request.targets.push(argument);
      continue;
    }
    const valued = readValueOption(command, argument, args[index + 1]);
    if (!valued) applySearchFlag(request.options, argument);
    else {
      applyValue(request, valued);
      if (valued.separate) index++;
    }
  }
  if (request.patterns.length === 0) request.patterns = request.targets.splice(0, 1);
  return request;
}

function applyValue({ options, patterns }: SearchRequest, { option, value }: ValueOption): void {
  const count = Math.max(0, leadingInteger(value ?? '') ?? 0);
  if (option === '-e' && value !== undefined) patterns.push(value);
  if (option === '-g' && value !== undefined) options.globs.push(value);
  if (option === '-m') options.maxCount = count;
  if (option === '-A' || option === '-C') options.afterContext = count;
  if (option === '-B' || option === '-C') options.beforeContext = count;
}

/** The arguments of `rg --files`: only globs count, every other option is ignored. */
export function parseRgPathArgs(args: readonly string[]): { globs: string[]; roots: string[] } {
  const globs: string[] = [];
  const roots: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const argument = args[index] ?? '';
    if (argument === '--') {
      roots.push(...args.slice(index + 1));
      break;
    }
    if (!argument.startsWith('-')) {
      roots.push(argument);
      continue;
    }
    const valued = readValueOption('rg', argument, args[index + 1]);
    if (valued?.option !== '-g') continue;
    if (valued.value !== undefined) globs.push(valued.value);
    if (valued.separate) index++;
  }
  return { globs, roots };
}
