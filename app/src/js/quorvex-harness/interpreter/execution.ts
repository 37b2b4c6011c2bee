/** Runs the syntax tree: sequences, lists, pipelines, conditions, loops, declarations and simple commands. */

import type { CommandInput, CommandResult } from '../command.ts';
import { inputOf, noInput } from '../input.ts';
import { OutputCollector } from '../output.ts';
import { casePatternMatches } from '../patterns/glob.ts';
import { result } from '../results.ts';
import type { NodeOf, ShellAssignment, ShellNode } from '../syntax/tree.ts';
import { restoringVariables } from '../variables.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { evaluateTestExpr } from './conditions.ts';
import { bounded, type ExpandedCommand, expandCommand, expandWord } from './expansion.ts';
import { runCStyleFor, runFor, runWhile } from './loops.ts';
import { expandRedirects, withRedirects } from './redirects.ts';
import type { ShellRunner } from './runner.ts';

/** A signal or a time-out ends everything around it up to the place that handles it. */
function isEnding({ signal, timedOut }: CommandResult): boolean {
  return signal !== undefined || timedOut;
}

export async function runSequence(
  shell: ShellRunner,
  nodes: readonly ShellNode[],
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let last = result();
  let stdin = input;
  // Whatever runs long passes here again and again: loops, functions that call themselves, `eval`.
  await shell.yieldToUI();
  for (const node of nodes) {
    shell.checkTimeout();
    last = await runNode(shell, node, stdin);
    output.add(last);
    if (isEnding(last)) break;
    // Only the first statement reads what the group was given.
    stdin = noInput();
  }
  return output.finish(last);
}

async function runNode(shell: ShellRunner, node: ShellNode, input: CommandInput): Promise<CommandResult> {
  const outcome = await runExecutionNode(shell, node, input);
  shell.lastExitCode = outcome.exitCode;
  return outcome;
}

async function runExecutionNode(
  shell: ShellRunner,
  node: ShellNode,
  input: CommandInput,
): Promise<CommandResult> {
  switch (node.type) {
    case 'command':
      return runSimpleCommand(shell, await expandCommand(shell, node), input);
    case 'pipeline':
      return runPipeline(shell, node, input);
    case 'list':
      return runList(shell, node, input);
    case 'block':
      return runSequence(shell, node.statements, input);
    case 'subshell':
      return shell.withSubshell(() => runSequence(shell, node.statements, input));
    case 'redirected':
      return runRedirected(shell, node, input);
    case 'if':
      return runIf(shell, node, input);
    case 'for':
      return runFor(shell, node, input);
    case 'cfor':
      return runCStyleFor(shell, node, input);
    case 'while':
      return runWhile(shell, node, input);
    case 'case':
      return runCase(shell, node, input);
    case 'arithmcmd':
      return truth((await evaluateArithmetic(shell, node.expr)) !== 0);
    case 'let':
      return runLet(shell, node);
    case 'testclause':
      return truth(await evaluateTestExpr(shell, node.expr));
    case 'decl':
      return runDecl(shell, node);
    case 'funcdecl':
      return runFuncDecl(shell, node);
    case 'not': {
      const outcome = await runNode(shell, node.node, input);
      return { ...outcome, exitCode: outcome.exitCode === 0 ? 1 : 0 };
    }
    // Nothing runs beside the script, so a background job is done before the next statement.
    case 'background':
      return runNode(shell, node.node, input);
    case 'unsupported':
      return result('', `unsupported shell node: ${node.shellType || 'unknown'}\n`, 2);
  }
}

function truth(holds: boolean): CommandResult {
  return result('', '', holds ? 0 : 1);
}

async function runLet(shell: ShellRunner, { exprs }: NodeOf<'let'>): Promise<CommandResult> {
  let value = 0;
  for (const expr of exprs) value = await evaluateArithmetic(shell, expr);
  return truth(value !== 0);
}

async function runRedirected(
  shell: ShellRunner,
  { node, redirects }: NodeOf<'redirected'>,
  input: CommandInput,
): Promise<CommandResult> {
  const expanded = await expandRedirects(shell, redirects);
  return withRedirects(shell, expanded, input, (redirected) => runNode(shell, node, redirected));
}

async function runList(
  shell: ShellRunner,
  { items }: NodeOf<'list'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let last = result();
  let stdin = input;
  for (const { op, node } of items) {
    if ((op === '&&' && last.exitCode !== 0) || (op === '||' && last.exitCode === 0)) continue;
    last = await runNode(shell, node, stdin);
    output.add(last);
    if (isEnding(last)) break;
    stdin = noInput();
  }
  return output.finish(last);
}

/** One stage after the other, each to its end, all in the same shell: `echo x | read v` sets `v`. */
async function runPipeline(
  shell: ShellRunner,
  { commands, pipeAll }: NodeOf<'pipeline'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let stdin = input;
  let truncated = false;
  for (const stage of commands.slice(0, -1)) {
    const done = await shell.captured(() => runNode(shell, stage, stdin));
    if (!pipeAll) output.addErrors(done.stderr);
    truncated ||= done.truncated;
    stdin = inputOf(pipeAll ? done.stdout + done.stderr : done.stdout);
  }
  const lastStage = commands.at(-1);
  const last = lastStage ? await runNode(shell, lastStage, stdin) : result();
  output.add({ ...last, stderr: pipeAll ? '' : last.stderr, truncated: truncated || last.truncated });
  return output.finish(last);
}

async function runIf(shell: ShellRunner, node: NodeOf<'if'>, input: CommandInput): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  const condition = await runSequence(shell, node.condition, input);
  output.add(condition);
  if (condition.timedOut) return output.finish(condition);
  const branch = condition.exitCode === 0 ? node.thenStatements : node.elseStatements;
  const last = await runSequence(shell, branch, noInput());
  output.add(last);
  return output.finish(last);
}

async function runCase(
  shell: ShellRunner,
  node: NodeOf<'case'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  const value = await expandWord(shell, node.word);
  let last = result();
  let stdin = input;
  let selected = false;
  for (const { op, patterns, statements } of node.items) {
    for (const pattern of patterns) {
      if (selected) break;
      selected = casePatternMatches(await expandWord(shell, pattern), value);
    }
    if (!selected) continue;
    last = await runSequence(shell, statements, stdin);
    output.add(last);
    if (isEnding(last) || op === ';;') break;
    stdin = noInput();
    // `;&` goes on with the next item whatever its pattern; the others test it again.
    selected = op === ';&';
  }
  return output.finish(last);
}

const DECLARATIONS = new Set(['declare', 'export', 'local', 'readonly', 'typeset', 'nameref']);

async function runDecl(shell: ShellRunner, { variant, assignments }: NodeOf<'decl'>): Promise<CommandResult> {
  if (!DECLARATIONS.has(variant)) return result('', `${variant}: declaration not supported\n`, 2);
  for (const assignment of assignments) {
    if (!assignment.naked) await assign(shell, assignment);
    else if (!shell.env.has(assignment.name)) shell.env.set(assignment.name, '');
  }
  return result();
}

function runFuncDecl(shell: ShellRunner, { name, body }: NodeOf<'funcdecl'>): CommandResult {
  if (!name || !body) return result('', 'function: invalid declaration\n', 2);
  shell.functions.set(name, body);
  return result();
}

async function assign(shell: ShellRunner, { name, append, value }: ShellAssignment): Promise<void> {
  const text = await expandWord(shell, value);
  shell.env.set(name, append ? bounded((shell.env.get(name) ?? '') + text) : text);
}

async function runSimpleCommand(
  shell: ShellRunner,
  command: ExpandedCommand,
  input: CommandInput,
): Promise<CommandResult> {
  return withRedirects(shell, command.redirects, input, async (stdin) => {
    const { assignments, args } = command;
    const [name, ...rest] = args;
    if (name === undefined) {
      for (const assignment of assignments) await assign(shell, assignment);
      return result();
    }
    // Variables set before a command last as long as the command.
    const names = assignments.map((assignment) => assignment.name);
    return restoringVariables(shell.env, names, async () => {
      for (const assignment of assignments) await assign(shell, assignment);
      return runNamed(shell, name, rest, stdin);
    });
  });
}

async function runNamed(
  shell: ShellRunner,
  name: string,
  args: readonly string[],
  input: CommandInput,
): Promise<CommandResult> {
  const body = shell.functions.get(name);
  if (!body) return shell.dispatchCommand(name, args, input);
  const outcome = await shell.nested(() => runNode(shell, body, input));
  return outcome.signal === 'return' ? { ...outcome, signal: undefined, signalDepth: undefined } : outcome;
}
