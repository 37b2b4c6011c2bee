/** Conditions: the test clause `[[ ... ]]`, and the argument texts of `test` and `[`. What can't be judged is refused. */

import type { FileClient, FileStat } from '../command.ts';
import { casePatternMatches } from '../patterns/glob.ts';
import { compilePattern, escapePattern, PatternError, sedRegexToPattern } from '../patterns/regex.ts';
import { passOver, refuse } from '../results.ts';
import { rawWord, type TestNode } from '../syntax/tree.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { expandPattern, expandWord } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

export async function evaluateTestExpr(shell: ShellRunner, expr: TestNode | undefined): Promise<boolean> {
  switch (expr?.type) {
    case undefined:
      return false;
    case 'word':
      // An expression is asked about a word, not a number: `[[ 0 ]]` holds, since its text isn't
      // empty.
      return (await expandWord(shell, expr.word)) !== '';
    case 'paren':
      return evaluateTestExpr(shell, expr.expr);
    case 'unary':
      if (expr.op === '!') return !(await evaluateTestExpr(shell, expr.expr));
      return evaluateUnaryTest(shell, expr.op, await testExprWord(shell, expr.expr));
    case 'binary': {
      if (expr.op === '&&') {
        // The right side is left unevaluated once the left one has decided, so its expansions have
        // no side effects then.
        return (await evaluateTestExpr(shell, expr.left)) && evaluateTestExpr(shell, expr.right);
      }
      if (expr.op === '||') {
        return (await evaluateTestExpr(shell, expr.left)) || evaluateTestExpr(shell, expr.right);
      }
      const left = await testExprWord(shell, expr.left);
      // The right side is kept as a word for now, because pattern operators need to know which of
      // its parts were quoted. Expanding it to plain text first would turn a quoted `*` into a
      // wildcard.
      const word = expr.right?.type === 'word' ? expr.right.word : undefined;
      await shell.yieldToUI();
      if (expr.op === '=~') return matches(left, await expandPattern(shell, word, escapePattern));
      if (expr.op === '=' || expr.op === '==' || expr.op === '!=') {
        // The comparison flips the answer for `!=`. For `[[ a.ts != *.ts ]]` the pattern matches,
        // `true !== true` is false, and the test fails.
        return casePatternMatches(await expandPattern(shell, word), left) !== (expr.op === '!=');
      }
      const right = await testExprWord(shell, expr.right);
      if (!NUMBER_TESTS.test(expr.op)) return evaluateBinaryTest(expr.op, left, right);
      // Operands of a numeric test are arithmetic here, so `[[ n -eq 3 ]]` reads the variable n.
      // `test` goes through `evaluateBinaryTest` instead and takes decimal digits only.
      const numberOf = (text: string) => evaluateArithmetic(shell, { type: 'word', word: rawWord(text) });
      return compare(expr.op, await numberOf(left), await numberOf(right));
    }
  }
}

/** The text of an operand; one that is a condition itself counts as "1" or the empty text. */
async function testExprWord(shell: ShellRunner, expr: TestNode | undefined): Promise<string> {
  if (expr?.type === 'word') return expandWord(shell, expr.word);
  return (await evaluateTestExpr(shell, expr)) ? '1' : '';
}

const NUMBER_TESTS = /^-(?:eq|ne|[lg][et])$/;
/**
 * This goes by the shape of an operator. `-nt` passes as well and is refused later, by
 * `evaluateBinaryTest`. `-a` and `-o` have one letter and don't fit, which leaves them to join
 * tests.
 */
const BINARY_TESTS = /^(?:[=!<>]=?|=~|-\w\w)$/;

/** The arguments of `test`. `!` binds closest, then `-a`, then `-o`. */
export async function evaluateTestArgs(shell: ShellRunner, args: readonly string[]): Promise<boolean> {
  const [first = '', second = '', third = ''] = args;
  await shell.yieldToUI();
  // A single argument is a text even if it looks like an operator: `[ -f ]` holds, and `[ ]`
  // fails.
  if (args.length <= 1) return first !== '';
  // `[ $unset = a ]` has lost its first operand, and fails in Bash.
  if (args.length === 2 && first !== '!')
    return !BINARY_TESTS.test(first) && evaluateUnaryTest(shell, first, second);
  // Three arguments around a binary operator are settled before parentheses, `-o`, `-a` and `!`
  // get a meaning, so `[ "$x" = y ]` still compares texts when x holds `!` or `(`.
  if (args.length === 3 && BINARY_TESTS.test(second)) return evaluateBinaryTest(second, first, third);
  if (args.includes('(')) return refuse('test with parentheses');
  // Splitting at `-o` before `-a` makes `-o` bind loosest: `a -o b -a c` becomes `a`, and `b -a
  // c`. The search starts at 1 because the operator needs something in front of it.
  const either = args.indexOf('-o', 1);
  if (either > 0) {
    return (
      (await evaluateTestArgs(shell, args.slice(0, either))) ||
      evaluateTestArgs(shell, args.slice(either + 1))
    );
  }
  const both = args.indexOf('-a', 1);
  if (both > 0) {
    return (
      (await evaluateTestArgs(shell, args.slice(0, both))) && evaluateTestArgs(shell, args.slice(both + 1))
    );
  }
  // By now no `-a` or `-o` is left to split at, so `!` covers a single test: `! a -a b` means that
  // a fails and b holds.
  if (first === '!') return !(await evaluateTestArgs(shell, args.slice(1)));
  return refuse(`test ${args.join(' ')}`);
}

async function evaluateUnaryTest(shell: ShellRunner, operator: string, text: string): Promise<boolean> {
  switch (operator) {
    case '-z':
      return text === '';
    case '-n':
      return text !== '';
    // A variable that is set to the empty text counts as set.
    case '-v':
      return shell.env.has(text);
    // Reading and writing are answered by existence alone, as the stat used here carries no
    // permissions.
    case '-e':
    case '-r':
    case '-w':
      return (await statOrNothing(shell, text)).exists;
    // Whether a file can be executed isn't known either. The answer is its existence, and for a
    // file `shell.trust` is told that something was left out.
    case '-x': {
      const { exists, isDirectory } = await statOrNothing(shell, text);
      if (exists && !isDirectory) shell.trust.leaveOut('test -x', true);
      return exists;
    }
    case '-f': {
      const { exists, isDirectory } = await statOrNothing(shell, text);
      return exists && !isDirectory;
    }
    case '-d':
      return (await statOrNothing(shell, text)).isDirectory;
    case '-s': {
      const { exists, size } = await statOrNothing(shell, text);
      return exists && size > 0;
    }
    default:
      return refuse(`test ${operator}`);
  }
}

/** What the helper won't serve doesn't exist. */
async function statOrNothing(files: FileClient, path: string): Promise<FileStat> {
  return files.stat(path).catch(passOver({ exists: false, isDirectory: false, size: 0, path }));
}

/**
 * `<` and `>` compare texts by code units, so `10` sorts before `9`. The equality and `=~` cases
 * serve `test`, whose operands are finished texts: here `*` is an ordinary character for `=`,
 * whereas `[[ ]]` has matched its patterns before it gets this far.
 */
function evaluateBinaryTest(operator: string, left: string, right: string): boolean {
  switch (operator) {
    case '=':
    case '==':
      return left === right;
    case '!=':
      return left !== right;
    case '<':
      return left < right;
    case '>':
      return left > right;
    case '=~':
      return matches(left, right);
    default:
      // Both operands must be decimal, or the test fails, even for `-ne`. A leading zero doesn't
      // mean octal here: `[ 010 -eq 10 ]` holds.
      if (!NUMBER_TESTS.test(operator)) return refuse(`test ${operator}`);
      // `[ "$count" -eq 0 ]` must not hold for a count that is missing.
      return (
        [left, right].every((text) => /^\s*[-+]?\d+\s*$/.test(text)) &&
        compare(operator, BigInt(left), BigInt(right))
      );
  }
}

function compare(operator: string, a: bigint, b: bigint): boolean {
  switch (operator) {
    case '-eq':
      return a === b;
    case '-ne':
      return a !== b;
    case '-le':
      return a <= b;
    case '-ge':
      return a >= b;
    case '-lt':
      return a < b;
    // Both callers check the operator against `NUMBER_TESTS` first, so `-gt` is the one that is
    // left.
    default:
      return a > b;
  }
}

function matches(text: string, source: string): boolean {
  try {
    return compilePattern(sedRegexToPattern(source, true)).test(text);
  } catch (error) {
    // A pattern that can't be compiled counts as no match. Other errors, such as a refusal, must
    // go on to whoever handles them.
    if (error instanceof PatternError) return false;
    throw error;
  }
}
