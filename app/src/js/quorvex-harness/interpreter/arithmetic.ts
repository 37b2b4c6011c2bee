/** Arithmetic on signed integers of 64 bits. */

import { refuse, ShellError } from '../results.ts';
import { type ArithNode, wordRaw } from '../syntax/tree.ts';
import { expandWord } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

export async function evaluateArithmetic(shell: ShellRunner, expr: ArithNode | undefined): Promise<bigint> {
  switch (expr?.type) {
    case undefined:
      return 0n;
    case 'word': {
      // An operand that is nothing but a name is looked up as a variable without a `$`. Any other
      // word, `$x` among them, is expanded first and its text has to be a number.
      const name = arithmeticVariableName(expr);
      return name ? variable(shell, name) : toShellNumber(await expandWord(shell, expr.word));
    }
    case 'paren':
      return evaluateArithmetic(shell, expr.expr);
    case 'unary':
      return evaluateUnaryArithmetic(shell, expr);
    case 'binary':
      return evaluateBinaryArithmetic(shell, expr);
  }
}

/** The number that a text stands for; `010` is eight. Bash would evaluate any other text as an expression. */
export function toShellNumber(text: string): bigint {
  // The last, empty alternative lets blank text through as zero, which is how an unset or empty
  // variable counts. `08` fits no alternative and is refused.
  const [, sign, digits] = /^\s*([-+]?)(0[xX][\da-fA-F]+|0[0-7]*|[1-9]\d*|10#\d+|)\s*$/.exec(text) ?? [];
  // Compared with `undefined` because the empty text is a valid match here.
  if (digits === undefined) return refuse(`arithmetic on '${text.slice(0, 40)}'`);
  // The octal prefix has to be set before `10#` is cut off. `010` becomes `0o10`, which is 8,
  // while `10#08` becomes `08`, which BigInt reads as decimal 8; in the other order it would turn
  // into `0o8` and BigInt would throw.
  const value = BigInt(digits.replace(/^0(?=\d)/, '0o').replace('10#', ''));
  // The sign is applied afterwards because BigInt takes no sign in front of `0x` or `0o`. Larger
  // numbers wrap, so 9223372036854775808 becomes -9223372036854775808.
  return BigInt.asIntN(64, sign === '-' ? -value : value);
}

/** The name that an operand consists of, or the empty text. */
function arithmeticVariableName(expr: ArithNode | undefined): string {
  if (expr?.type !== 'word') return '';
  const literal = expr.word.parts.every((part) => ['bare', 'single', 'double'].includes(part.type));
  const name = literal ? wordRaw(expr.word) : '';
  return /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) ? name : '';
}

function variable(shell: ShellRunner, name: string): bigint {
  if (!shell.env.has(name) && shell.flags.has('nounset')) throw new ShellError(`${name}: unbound variable`);
  return toShellNumber(shell.env.get(name) ?? '');
}

function store(shell: ShellRunner, name: string, value: bigint): bigint {
  shell.env.set(name, String(value));
  return value;
}

async function evaluateUnaryArithmetic(
  shell: ShellRunner,
  { op, post, expr }: Extract<ArithNode, { type: 'unary' }>,
): Promise<bigint> {
  if (op === '++' || op === '--') {
    const name = arithmeticVariableName(expr);
    if (!name) return 0n;
    const before = variable(shell, name);
    const after = store(shell, name, op === '++' ? before + 1n : before - 1n);
    // With x at 5, `x++` answers 5 and `++x` answers 6; both leave 6 behind.
    return post ? before : after;
  }
  const value = await evaluateArithmetic(shell, expr);
  switch (op) {
    case '!':
      return value === 0n ? 1n : 0n;
    case '~':
      return ~value;
    case '-':
      return -value;
    default:
      return value;
  }
}

const ASSIGNMENTS = new Set(['=', '+=', '-=', '*=', '/=', '%=', '&=', '|=', '^=', '<<=', '>>=']);

async function evaluateBinaryArithmetic(
  shell: ShellRunner,
  { op, left, right }: Extract<ArithNode, { type: 'binary' }>,
): Promise<bigint> {
  // An assignment to something other than a plain name gets the empty text here and goes on to
  // `calculate`, which has no entry for its operator and refuses it.
  const name = ASSIGNMENTS.has(op) ? arithmeticVariableName(left) : '';
  if (name) {
    const current = variable(shell, name);
    const value = await evaluateArithmetic(shell, right);
    // Without its `=` the operator is an ordinary one: for x at 3, `x <<= 2` calculates `3 << 2`
    // and stores 12.
    return store(shell, name, op === '=' ? value : calculate(op.slice(0, -1), current, value));
  }
  // The left side comes first because it may settle whether the right one is evaluated at all. `0
  // && x++` and `1 || x++` leave x alone, and so does `0 ? x++ : 7`, which answers 7.
  const first = await evaluateArithmetic(shell, left);
  if (op === '&&' && first === 0n) return 0n;
  if (op === '||' && first !== 0n) return 1n;
  // The two choices of `a ? b : c` arrive as the sides of `:`.
  if (op === '?' && right?.type === 'binary')
    return evaluateArithmetic(shell, first ? right.left : right.right);
  return calculate(op, first, await evaluateArithmetic(shell, right));
}

/**
 * Comparisons answer with a boolean, which `calculate` turns into 1 or 0. Division rounds towards
 * zero, so `-7 / 2` is -3 and `-7 % 2` is -1. A shift uses the low six bits of its count: `1 <<
 * 65` is 2. The limit on exponents matters because a power is worked out in full before it is cut
 * to 64 bits.
 */
const OPERATIONS: Readonly<Record<string, (a: bigint, b: bigint) => bigint | boolean>> = {
  '+': (a, b) => a + b,
  '-': (a, b) => a - b,
  '*': (a, b) => a * b,
  '/': (a, b) => a / b,
  '%': (a, b) => a % b,
  '**': (a, b) => (b < 0n || b > 4_096n ? refuse(`exponent ${b}`) : a ** b),
  '==': (a, b) => a === b,
  '!=': (a, b) => a !== b,
  '<': (a, b) => a < b,
  '>': (a, b) => a > b,
  '<=': (a, b) => a <= b,
  '>=': (a, b) => a >= b,
  '&': (a, b) => a & b,
  '|': (a, b) => a | b,
  '^': (a, b) => a ^ b,
  '<<': (a, b) => a << (b & 63n),
  '>>': (a, b) => a >> (b & 63n),
  // The left side has decided `&&` and `||` already, unless the right one is to.
  '&&': (_a, b) => b !== 0n,
  '||': (_a, b) => b !== 0n,
  ',': (_a, b) => b,
};

function calculate(op: string, a: bigint, b: bigint): bigint {
  // BigInt would throw a RangeError of its own here; this check makes it an error of the shell.
  if ((op === '/' || op === '%') && b === 0n) throw new ShellError('division by 0');
  const operation = OPERATIONS[op] ?? refuse(`arithmetic operator ${op}`);
  return BigInt.asIntN(64, BigInt(operation(a, b)));
}
