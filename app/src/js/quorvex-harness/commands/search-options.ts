import { leadingInteger } from '../text.ts';
import { type OptionSyntax, Options } from './options.ts';

export type SearchCommand = 'grep' | 'rg';

export interface SearchOptions {
  lineNumbers: boolean;
  /** Asked for by an option: what rg numbers by default stays bare when it reads a pipe. */
  lineNumbersExplicit: boolean;
  ignoreCase: boolean;
  fixedStrings: boolean;
  /** Patterns are taken as they stand, without the conversion of grep's basic ones. */
  extendedRegex: boolean;
  /** `.*?` takes as little as it can, as for rg and `grep -P`. */
  lazyRepetitions: boolean;
  quiet: boolean;
  invertMatch: boolean;
  filesWithMatches: boolean;
  filesWithoutMatch: boolean;
  onlyMatching: boolean;
  countOnly: boolean;
  wordMatch: boolean;
  lineMatch: boolean;
  /** Without `recursive`, grep's answer to a script doesn't go into folders. */
  recursive: boolean;
  /** Without `hidden`, rg's answer to a script leaves hidden files out. */
  hidden: boolean;
  /** rg's answer to a script leaves out what the ignore files name. */
  ignoreFiles: boolean;
  /** Files with a NUL in them are passed over in folders. */
  skipsBinary: boolean;
  /** What follows a listed name: a line end, or the NUL that `xargs -0` splits at. */
  terminator: string;
  globs: string[];
  /** grep's `--include` and `--exclude`, in their order. */
  nameFilters: { glob: string; included: boolean }[];
  excludedFolders: string[];
  beforeContext: number;
  afterContext: number;
  /** Selected lines per file. */
  maxCount: number;
  filenameMode: 'automatic' | 'always' | 'never';
}

export interface SearchRequest {
  options: SearchOptions;
  patterns: string[];
  targets: string[];
  given: Options;
}

function defaultOptions(command: SearchCommand): SearchOptions {
  return {
    lineNumbers: command === 'rg',
    lineNumbersExplicit: false,
    ignoreCase: false,
    fixedStrings: false,
    extendedRegex: command === 'rg',
    lazyRepetitions: command === 'rg',
    quiet: false,
    invertMatch: false,
    filesWithMatches: false,
    filesWithoutMatch: false,
    onlyMatching: false,
    countOnly: false,
    wordMatch: false,
    lineMatch: false,
    recursive: command === 'rg',
    hidden: command === 'grep',
    ignoreFiles: command === 'rg',
    skipsBinary: command === 'rg',
    terminator: '\n',
    globs: [],
    nameFilters: [],
    excludedFolders: [],
    beforeContext: 0,
    afterContext: 0,
    maxCount: Number.POSITIVE_INFINITY,
    filenameMode: 'automatic',
  };
}

const setLineNumbers = (lineNumbers: boolean) => ({ lineNumbers, lineNumbersExplicit: true });

type Flags = Readonly<Record<string, Partial<SearchOptions>>>;

const SHARED_FLAGS: Flags = {
  n: setLineNumbers(true),
  N: setLineNumbers(false),
  i: { ignoreCase: true },
  E: { extendedRegex: true, fixedStrings: false },
  P: { extendedRegex: true, fixedStrings: false, lazyRepetitions: true },
  F: { fixedStrings: true },
  q: { quiet: true },
  v: { invertMatch: true },
  l: { filesWithMatches: true, filesWithoutMatch: false },
  'files-without-match': { filesWithoutMatch: true, filesWithMatches: false },
  o: { onlyMatching: true },
  c: { countOnly: true },
  w: { wordMatch: true },
  x: { lineMatch: true },
  H: { filenameMode: 'always' },
  h: { filenameMode: 'never' },
  a: { skipsBinary: false },
  null: { terminator: '\0' },
};

/** Some letters mean one thing to grep and another to rg. */
const FLAGS: Readonly<Record<SearchCommand, Flags>> = {
  grep: {
    ...SHARED_FLAGS,
    L: { filesWithoutMatch: true, filesWithMatches: false },
    r: { recursive: true },
    R: { recursive: true },
    I: { skipsBinary: true },
    Z: { terminator: '\0' },
  },
  rg: {
    ...SHARED_FLAGS,
    s: { ignoreCase: false },
    I: { filenameMode: 'never' },
    0: { terminator: '\0' },
    hidden: { hidden: true },
    'no-ignore': { ignoreFiles: false },
  },
};

const LONG_NAMES = {
  'line-number': 'n',
  'no-line-number': 'N',
  'ignore-case': 'i',
  'extended-regexp': 'E',
  'fixed-strings': 'F',
  quiet: 'q',
  silent: 'q',
  'invert-match': 'v',
  'files-with-matches': 'l',
  'only-matching': 'o',
  count: 'c',
  'word-regexp': 'w',
  'line-regexp': 'x',
  'with-filename': 'H',
  'no-filename': 'h',
  recursive: 'r',
  'no-messages': 's',
  'smart-case': 'S',
  regexp: 'e',
  file: 'f',
  glob: 'g',
  'max-count': 'm',
  'after-context': 'A',
  'before-context': 'B',
  context: 'C',
  'max-columns': 'M',
  threads: 'j',
};

function syntaxOf(command: SearchCommand, outputIsUsed: boolean): OptionSyntax {
  const isGrep = command === 'grep';
  const carriedOut = `e g m A B C ${isGrep ? 'include exclude exclude-dir' : 'color'}`;
  const idle = isGrep ? 's color colour line-buffered' : 'S L files no-heading';
  // Options that change how rg words an answer, or have it look where a reader's answer looks anyway.
  const formal = isGrep || outputIsUsed ? '' : 'M j heading p u no-ignore-vcs no-config';
  // What isn't carried out still takes its value, which would pass for the pattern or a path.
  const leftOut = isGrep
    ? 'f d D exclude-from'
    : 'd f t T M j type type-not type-add iglob max-depth max-filesize ignore-file sort sortr replace colors encoding engine';
  return {
    known: `${Object.keys(FLAGS[command]).join(' ')} ${carriedOut} ${idle} ${formal}`,
    valued: `${carriedOut} ${leftOut}`,
    long: LONG_NAMES,
  };
}

/** Applies one option. What isn't known has no effect. */
export function applySearchFlag(
  command: SearchCommand,
  options: SearchOptions,
  name: string,
  value: string,
): void {
  const count = Math.max(0, leadingInteger(value) ?? 0);
  if (Object.hasOwn(FLAGS[command], name)) Object.assign(options, FLAGS[command][name]);
  if (name === 'g') options.globs.push(value);
  if (name === 'include' || name === 'exclude')
    options.nameFilters.push({ glob: value, included: name === 'include' });
  if (name === 'exclude-dir') options.excludedFolders.push(value);
  if (name === 'm' && !value.startsWith('-')) options.maxCount = count;
  if (name === 'A' || name === 'C') options.afterContext = count;
  if (name === 'B' || name === 'C') options.beforeContext = count;
}

/** Options and operands in any order; without `-e` the first operand is the pattern, unless files are only listed. */
export function parseSearchArgs(
  command: SearchCommand,
  args: readonly string[],
  outputIsUsed: boolean,
): SearchRequest {
  const given = new Options(command, args, syntaxOf(command, outputIsUsed));
  const options = defaultOptions(command);
  for (const { name, value } of given.given) applySearchFlag(command, options, name, value);
  const targets = [...given.operands];
  const patterns = given.has('e', 'files') ? given.values('e') : targets.splice(0, 1);
  const isSmallCase = !patterns.some((pattern) => /\p{Lu}/u.test(pattern.replace(/\\./g, '')));
  if (given.has('S') && isSmallCase) options.ignoreCase = true;
  return { options, patterns, targets, given };
}
