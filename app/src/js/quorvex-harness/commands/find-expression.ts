import { basename } from '../paths.ts';
import { compileGlob } from '../patterns/glob.ts';
import { UnsupportedError } from '../results.ts';
import { leadingInteger } from '../text.ts';

/** A path that `find` has come to. Its expression may print it, and may keep `find` out of the folder. */
export interface FoundPath {
  readonly path: string;
  readonly isDirectory: boolean;
  printed: string;
  isPruned: boolean;
}

type FindTest = (found: FoundPath) => boolean;

export interface FindOptions {
  roots: string[];
  minDepth: number;
  maxDepth: number;
  /** `-depth`: a folder comes after its contents. */
  contentsFirst: boolean;
  /** Looks at one path, and prints it if the expression says so. */
  visit: FindTest;
}

/** Options that change neither what is found nor how it is written. */
const IDLE_OPTIONS = new Set('-follow -mount -xdev -noleaf -warn -nowarn -daystart'.split(' '));

function fail(fault: string): never {
  throw new UnsupportedError(`find: ${fault}`);
}

/**
 * What find prints often goes into `rm`, so a test that it can't judge has to be refused: leaving it out would name
 * more files than were asked for.
 */
export function parseFindArgs(args: readonly string[]): FindOptions {
  // The shell leaves some of the backslashes that people write before an operator.
  const left = args.map((argument) => argument.replace(/^\\(?=[!(),;]$)/, ''));
  const options = { minDepth: 0, maxDepth: Number.POSITIVE_INFINITY, contentsFirst: false };
  let printsItself = false;

  const isNext = (...names: string[]) => left[0] !== undefined && names.includes(left[0]);
  const take = (...names: string[]) => isNext(...names) && left.shift() !== undefined;

  const parseEither = (): FindTest => {
    const tests = [parseAll()];
    while (take('-o', '-or')) tests.push(parseAll());
    return (found) => tests.some((test) => test(found));
  };
  const parseAll = (): FindTest => {
    const tests = [parseOne()];
    while (left.length > 0 && !isNext('-o', '-or', ')')) {
      take('-a', '-and');
      tests.push(parseOne());
    }
    return (found) => tests.every((test) => test(found));
  };
  const parseOne = (): FindTest => {
    if (take('!', '-not')) {
      const test = parseOne();
      return (found) => !test(found);
    }
    if (!take('(')) return parseTest(left.shift() ?? fail('missing test'));
    const test = parseEither();
    return take(')') ? test : fail("missing ')'");
  };
  const parseTest = (name: string): FindTest => {
    if (IDLE_OPTIONS.has(name)) return () => true;
    switch (name) {
      case '-print':
      case '-print0':
        printsItself = true;
        return (found) => {
          found.printed += found.path + (name === '-print' ? '\n' : '\0');
          return true;
        };
      case '-prune':
        return (found) => {
          found.isPruned = true;
          return true;
        };
      case '-depth':
        options.contentsFirst = true;
        return () => true;
    }
    if (!VALUED_TESTS.test(name)) {
      return fail(
        name.startsWith('-')
          ? `unsupported test or action '${name}'`
          : `'${name}' has to come before the tests, or in quotes behind one`,
      );
    }
    const value = left.shift() ?? fail(`missing argument to '${name}'`);
    if (/name|path/.test(name)) return nameTest(name, value);
    const depth = leadingInteger(value);
    if (name === '-type' && (value === 'f' || value === 'd')) {
      return ({ isDirectory }) => isDirectory === (value === 'd');
    }
    if (name === '-type' || depth === undefined) return fail(`unsupported argument '${value}' to '${name}'`);
    options[name === '-maxdepth' ? 'maxDepth' : 'minDepth'] = depth;
    return () => true;
  };

  while (take('-H', '-L', '-P'));
  const roots: string[] = [];
  while (left[0] !== undefined && !/^(?:-|[!(),;]$)/.test(left[0])) roots.push(left.shift() ?? '');
  const test = left.length > 0 ? parseEither() : () => true;
  if (left.length > 0) fail(`unexpected '${left[0]}'`);
  const visit: FindTest = (found) => {
    const holds = test(found);
    if (holds && !printsItself) found.printed += `${found.path}\n`;
    return holds;
  };
  return { ...options, roots: roots.length > 0 ? roots : ['.'], visit };
}

const VALUED_TESTS = /^-(?:type|i?name|i?path|i?wholename|maxdepth|mindepth)$/;

/** `-name` looks at the last part of a path alone, and the others let a star match slashes. */
function nameTest(name: string, pattern: string): FindTest {
  const ignoresCase = name.startsWith('-i');
  const fold = (text: string) => (ignoresCase ? text.toLowerCase() : text);
  const matches = compileGlob(
    fold(pattern).replace(/\\([*?[])|\\(.)/g, (_pair, wildcard, other) => other ?? `[${wildcard}]`),
    'value',
  );
  const isAboutName = /^-i?name$/.test(name);
  return ({ path }) => matches(fold(isAboutName ? basename(path) : path));
}
