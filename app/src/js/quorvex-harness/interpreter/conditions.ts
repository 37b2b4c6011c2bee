/** Conditions: the test clause `[[ ... ]]`, and the argument texts of `test` and `[`. Nothing here can fail. */

import type { FileClient, FileStat } from '../command.ts';
import { casePatternMatches } from '../patterns/glob.ts';
import { compilePattern, PatternError } from '../patterns/regex.ts';
import type { TestNode } from '../syntax/tree.ts';
import { toShellNumber } from './arithmetic.ts';
import { expandWord } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

export async function evaluateTestExpr(shell: ShellRunner, expr: TestNode | undefined): Promise<boolean> {
  switch (expr?.type) {
    case undefined:
      return false;
    case 'word':
      return (await expandWord(shell, expr.word)) !== '';
    case 'paren':
      return evaluateTestExpr(shell, expr.expr);
    case 'unary':
      if (expr.op === '!') return !(await evaluateTestExpr(shell, expr.expr));
      return evaluateUnaryTest(shell, expr.op, await testExprWord(shell, expr.expr));
    case 'binary': {
      if (expr.op === '&&') {
        return (await evaluateTestExpr(shell, expr.left)) && evaluateTestExpr(shell, expr.right);
      }
      if (expr.op === '||') {
        return (await evaluateTestExpr(shell, expr.left)) || evaluateTestExpr(shell, expr.right);
      }
      const left = await testExprWord(shell, expr.left);
      const right = await testExprWord(shell, expr.right);
      // Here the right side is a pattern, quoted or not.
      if (expr.op === '=' || expr.op === '==') return casePatternMatches(right, left);
      if (expr.op === '!=') return !casePatternMatches(right, left);
      return evaluateBinaryTest(expr.op, left, right);
    }
  }
}

/** The text of an operand; one that is a condition itself counts as "1" or the empty text. */
async function testExprWord(shell: ShellRunner, expr: TestNode | undefined): Promise<string> {
  if (expr?.type === 'word') return expandWord(shell, expr.word);
  return (await evaluateTestExpr(shell, expr)) ? '1' : '';
}

const UNARY_TESTS = new Set(['-e', '-f', '-d', '-s', '-z', '-n', '-v', '-r', '-w', '-x', '-L']);

/** The arguments of `test`. Only their texts count, so an operand `-a` or `-o` splits the list too. */
export async function evaluateTestArgs(shell: ShellRunner, args: readonly string[]): Promise<boolean> {
  const [first = '', second = '', third = ''] = args;
  if (first === '!') return !(await evaluateTestArgs(shell, args.slice(1)));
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
  if (args.length === 1) return first !== '';
  if (args.length === 2) return UNARY_TESTS.has(first) && evaluateUnaryTest(shell, first, second);
  return args.length === 3 && evaluateBinaryTest(second, first, third);
}

async function evaluateUnaryTest(shell: ShellRunner, operator: string, text: string): Promise<boolean> {
  switch (operator) {
    case '-z':
      return text === '';
    case '-n':
      return text !== '';
    case '-v':
      return shell.env.has(text);
    case '-e':
    case '-r':
    case '-w':
    case '-x':
    case '-L':
      return (await statOrNothing(shell, text)).exists;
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
      return false;
  }
}

/** What can't be asked about doesn't exist. A deadline that has passed shows at the next check. */
async function statOrNothing(files: FileClient, path: string): Promise<FileStat> {
  return files.stat(path).catch(() => ({ exists: false, isDirectory: false, size: 0, path }));
}

function evaluateBinaryTest(operator: string, left: string, right: string): boolean {
  const a = toShellNumber(left);
  const b = toShellNumber(right);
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
    case '-gt':
      return a > b;
    default:
      return false;
  }
}

function matches(text: string, source: string): boolean {
  try {
    return compilePattern(source).test(text);
  } catch (error) {
    if (error instanceof PatternError) return false;
    throw error;
  }
}
