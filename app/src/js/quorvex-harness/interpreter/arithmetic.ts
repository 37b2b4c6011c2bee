/** Arithmetic in double precision; only the bitwise operators work on 32-bit integers. It never fails. */

import { type ArithNode, wordRaw } from '../syntax/tree.ts';
import { expandWord } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

export async function evaluateArithmetic(shell: ShellRunner, expr: ArithNode | undefined): Promise<number> {
  switch (expr?.type) {
    case undefined:
      return 0;
    case 'word': {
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

/** The whole number that a text stands for; anything else counts as 0, and `010` is ten. */
export function toShellNumber(text: string): number {
  const number = Number(text);
  return Number.isFinite(number) ? Math.trunc(number) : 0;
}

/** The name that an operand consists of, or the empty text. */
function arithmeticVariableName(expr: ArithNode | undefined): string {
  if (expr?.type !== 'word') return '';
  const literal = expr.word.parts.every((part) => ['bare', 'single', 'double'].includes(part.type));
  const name = literal ? wordRaw(expr.word) : '';
  return /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) ? name : '';
}

function variable(shell: ShellRunner, name: string): number {
  return toShellNumber(shell.env.get(name) ?? '');
}

function store(shell: ShellRunner, name: string, value: number): number {
  shell.env.set(name, String(value));
  return value;
}

async function evaluateUnaryArithmetic(
  shell: ShellRunner,
  { op, post, expr }: Extract<ArithNode, { type: 'unary' }>,
): Promise<number> {
  if (op === '++' || op === '--') {
    const name = arithmeticVariableName(expr);
    if (!name) return 0;
    const before = variable(shell, name);
    const after = store(shell, name, op === '++' ? before + 1 : before - 1);
    return post ? before : after;
  }
  const value = await evaluateArithmetic(shell, expr);
  switch (op) {
    case '!':
      return value === 0 ? 1 : 0;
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
): Promise<number> {
  const name = ASSIGNMENTS.has(op) ? arithmeticVariableName(left) : '';
  if (name) {
    const current = variable(shell, name);
    const value = await evaluateArithmetic(shell, right);
    return store(shell, name, op === '=' ? value : calculate(op.slice(0, -1), current, value));
  }
  const first = await evaluateArithmetic(shell, left);
  if (op === '&&' && first === 0) return 0;
  if (op === '||' && first !== 0) return 1;
  return calculate(op, first, await evaluateArithmetic(shell, right));
}

function calculate(op: string, a: number, b: number): number {
  switch (op) {
    case '+':
      return a + b;
    case '-':
      return a - b;
    case '*':
      return a * b;
    case '/':
      return b === 0 ? 0 : Math.trunc(a / b);
    case '%':
      return b === 0 ? 0 : a % b;
    case '**':
      return Math.trunc(a ** b);
    case '==':
      return Number(a === b);
    case '!=':
      return Number(a !== b);
    case '<':
      return Number(a < b);
    case '>':
      return Number(a > b);
    case '<=':
      return Number(a <= b);
    case '>=':
      return Number(a >= b);
    case '&':
      return a & b;
    case '|':
      return a | b;
    case '^':
      return a ^ b;
    case '<<':
      return a << b;
    case '>>':
      return a >> b;
    // The left side has decided `&&` and `||` already, unless the right one is to.
    case '&&':
    case '||':
      return Number(b !== 0);
    case ',':
      return b;
    // `?` and `:` among them.
    default:
      return 0;
  }
}
