/** Runs the syntax tree: sequences, lists, pipelines, conditions, loops, declarations and simple commands. */

import type { CommandInput, CommandResult } from '../command.ts';
import { inputOf } from '../input.ts';
import { OutputCollector, OutputStream, pour } from '../output.ts';
import { casePatternMatches } from '../patterns/glob.ts';
import { refuse, result, UnsupportedError } from '../results.ts';
import type { NodeOf, ShellAssignment, ShellNode } from '../syntax/tree.ts';
import { restoreVariables, restoringVariables } from '../variables.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { evaluateTestExpr } from './conditions.ts';
import {
  bounded,
  type ExpandedCommand,
  expandCommand,
  expandPattern,
  expandWord,
  refuseHome,
} from './expansion.ts';
import { runCStyleFor, runFor, runWhile } from './loops.ts';
import { expandRedirects, withRedirects } from './redirects.ts';
import type { ShellRunner } from './runner.ts';

/** A signal or a time-out ends everything around it up to the place that handles it. */
export function isEnding({ signal, timedOut }: CommandResult): boolean {
  return signal !== undefined || timedOut;
}

/**
 * The outputs of the statements are joined, and the last one that ran gives the status. Without
 * any statement the answer is a plain success.
 */
export async function runSequence(
  shell: ShellRunner,
  nodes: readonly ShellNode[],
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let last = result();
  for (const node of nodes) {
    shell.checkTimeout();
    last = await runNode(shell, node, input);
    output.add(last);
    // A signal stops the statements after it and leaves with `last`, so that the loop, function or
    // script around this sequence can act on it.
    if (isEnding(last)) break;
  }
  return output.finish(last);
}

/** The statements whose failure `set -e` looks at; the others only pass on what one of these has answered. */
const CHECKED_BY_ERREXIT: ReadonlySet<ShellNode['type']> = new Set([
  'command',
  'pipeline',
  'subshell',
  'testclause',
  'arithmcmd',
  'let',
]);

async function runNode(shell: ShellRunner, node: ShellNode, input: CommandInput): Promise<CommandResult> {
  // Whatever runs long passes here again and again: loops, long chains, functions that call themselves, `eval`.
  await shell.pause();
  // Nodes nest, and each has a record of its own. The outer one is put back afterwards, so that a
  // substitution running inside a word doesn't leave its inner statement in place of the one that
  // holds the word.
  const outer = shell.statement;
  // Command substitutions write their errors and status into this record while the words of the
  // node are expanded. The status starts at 0, which is what an assignment without a substitution
  // answers.
  shell.statement = { node, input, stderr: '', exitCode: 0, isShown: shell.trust.showsWords(node) };
  const outcome = await runExecutionNode(shell, node, input).catch((error) => shell.trust.failAlone(error));
  // Words are expanded before the command runs, so what their substitutions complained about comes
  // first.
  const stderr = shell.statement.stderr + outcome.stderr;
  shell.statement = outer;
  shell.lastExitCode = outcome.exitCode;
  const rest = pour({ ...outcome, stderr }, shell.streams);
  // `set -e` makes a failure into an `exit` signal, unless the statement is being tested, as in
  // the condition of an `if`. Compound statements aren't looked at themselves; the failing command
  // inside them has been.
  const exits =
    outcome.exitCode !== 0 &&
    shell.flags.has('errexit') &&
    !shell.trust.isTesting &&
    CHECKED_BY_ERREXIT.has(node.type);
  // A signal that is already under way, such as `return`, wins over the `exit` of `set -e`.
  return { ...rest, signal: outcome.signal ?? (exits ? 'exit' : undefined) };
}

async function runExecutionNode(
  shell: ShellRunner,
  node: ShellNode,
  input: CommandInput,
): Promise<CommandResult> {
  switch (node.type) {
    case 'command':
      // What `echo "$(date)"` was told has only been shown.
      return shell.trust.showing(
        async () => runSimpleCommand(shell, await expandCommand(shell, node), input),
        () => shell.trust.onlyTells(node),
      );
    case 'pipeline':
      return shell.trust.runningPipeline(node.commands, () => runPipeline(shell, node, input));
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
      // Arithmetic and shell status run opposite ways: `(( 5 ))` succeeds with 0, and `(( 0 ))`
      // fails with 1.
      return truth((await evaluateArithmetic(shell, node.expr)) !== 0n);
    case 'let':
      return runLet(shell, node);
    case 'testclause':
      return truth(await evaluateTestExpr(shell, node.expr));
    case 'decl':
      return runDecl(shell, node);
    case 'funcdecl':
      return runFuncDecl(shell, node);
    case 'not': {
      // The node runs as a tested one, so its failure doesn't set off `set -e`. The turned status
      // doesn't either, because `not` is missing from `CHECKED_BY_ERREXIT`.
      const outcome = await shell.trust.testing(
        () => runNode(shell, node.node, input),
        shell.flags.has('errexit'),
      );
      // An ending keeps its status: `! exit 3` leaves with 3, not with 0.
      return isEnding(outcome) ? outcome : { ...outcome, exitCode: outcome.exitCode === 0 ? 1 : 0 };
    }
    // Nothing runs beside the script, so a background job is done before the next statement.
    case 'background':
      return shell.withSubshell(() => runNode(shell, node.node, input));
    case 'unsupported':
      throw new UnsupportedError(`unsupported shell node: ${node.shellType || 'unknown'}`, 2);
  }
}

function truth(holds: boolean): CommandResult {
  return result('', '', holds ? 0 : 1);
}

async function runLet(shell: ShellRunner, { exprs }: NodeOf<'let'>): Promise<CommandResult> {
  let value = 0n;
  // Each expression runs for its side effects, and the last one decides: `let x=0` fails, while
  // `let x=0 y=2` succeeds.
  for (const expr of exprs) value = await evaluateArithmetic(shell, expr);
  return truth(value !== 0n);
}

async function runRedirected(
  shell: ShellRunner,
  { node, redirects }: NodeOf<'redirected'>,
  input: CommandInput,
): Promise<CommandResult> {
  // The targets are expanded once, before the body starts, so a loop with a redirect keeps the
  // same target for all its rounds.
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
  // The last item that does more than tell something. Answers of the items before it decide
  // whether that deed is done; it is -1 if the list has none.
  const lastDeed = items.findLastIndex(({ node }) => !shell.trust.onlyTells(node));
  // After an `&&` a failure is the answer of the whole list, and may end a script by way of a function.
  const mayExit = shell.flags.has('errexit') && items.at(-1)?.op === '&&';
  for (const [index, { op, node }] of items.entries()) {
    // A skipped item leaves `last` as it was, so the next operator still goes by the item that
    // ran. In `false && a || b` the status stays 1 past a, and b runs.
    if ((op === '&&' && last.exitCode !== 0) || (op === '||' && last.exitCode === 0)) continue;
    const run = () => runNode(shell, node, input);
    // Items before the final one are tested, which keeps `set -e` from ending the script at their
    // failure. The flag says whether something hangs on the answer: in `test -f a && rm a || echo
    // no` it is true for the `test`, as `rm` is still to come, and false for the `rm`, after which
    // there is just an `echo`.
    last = await (index < items.length - 1 ? shell.trust.testing(run, mayExit || index < lastDeed) : run());
    output.add(last);
    if (isEnding(last)) break;
  }
  return output.finish(last);
}

/** One stage after the other, each to its end and in a subshell. */
async function runPipeline(
  shell: ShellRunner,
  { commands, pipeAll }: NodeOf<'pipeline'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let stdin = input;
  let failure = 0;
  // `stdin` is read when a stage starts, not when this function is made, so each stage gets what
  // the one before it has written.
  const runStage = (stage: ShellNode) => shell.withSubshell(() => runNode(shell, stage, stdin));
  const feedNext = pipeAll ? (stage: ShellNode) => joinStreams(shell, () => runStage(stage)) : runStage;
  for (const [index, stage] of commands.slice(0, -1).entries()) {
    // The stages still to come are the readers of this one's output, so they are handed over
    // before it runs.
    const audience = shell.trust.audienceBefore(commands.slice(index + 1));
    const done = await shell.captured(() => feedNext(stage), audience);
    // Output goes to the next stage and not to the reader of the script; errors are shown at once.
    output.addErrors(done.stderr);
    // Keeps the latest failure before the last stage: after statuses 2, 5 and 0 it is 5.
    failure = done.exitCode || failure;
    stdin = inputOf(done.stdout);
  }
  const lastStage = commands.at(-1);
  const last = lastStage ? await runStage(lastStage) : result();
  output.add(last);
  // The last stage decides, unless it succeeds and `pipefail` is set. Statuses 2, 5, 0 then answer
  // 5 instead of 0, while 2, 5, 1 answer 1 either way.
  return output.finish({ ...last, exitCode: last.exitCode || (shell.flags.has('pipefail') ? failure : 0) });
}

/** Errors become output, each at its place. */
async function joinStreams(shell: ShellRunner, action: () => Promise<CommandResult>): Promise<CommandResult> {
  // A single stream takes both kinds of writes, which keeps their order. Two streams joined
  // afterwards would have lost it.
  const joined = new OutputStream(shell.maxOutputBytes);
  const outcome = await shell.writingTo({ stdout: joined, stderr: joined }, action);
  return { ...outcome, stdout: joined.text };
}

async function runIf(shell: ShellRunner, node: NodeOf<'if'>, input: CommandInput): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  // A failing condition is an answer and no reason for `set -e` to stop. The second argument tells
  // whether either branch does more than tell something, that is, whether anything depends on that
  // answer.
  const condition = await shell.trust.testing(
    () => runSequence(shell, node.condition, input),
    [...node.thenStatements, ...node.elseStatements].some((branch) => !shell.trust.onlyTells(branch)),
  );
  output.add(condition);
  // An `exit` or a time-out inside the condition must not start a branch, though its status would
  // pick one.
  if (isEnding(condition)) return output.finish(condition);
  const branch = condition.exitCode === 0 ? node.thenStatements : node.elseStatements;
  // If the condition fails and there is no `else`, this runs an empty sequence, so the `if`
  // succeeds.
  const last = await runSequence(shell, branch, input);
  output.add(last);
  return output.finish(last);
}

async function runCase(
  shell: ShellRunner,
  node: NodeOf<'case'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  // Expanded once, so that a substitution in the word runs a single time however many patterns it
  // is compared with.
  const value = await expandWord(shell, node.word);
  let last = result();
  let selected = false;
  for (const { op, patterns, statements } of node.items) {
    for (const pattern of patterns) {
      // Stops at the first match, so later patterns aren't expanded. It also skips the patterns of
      // an item that was reached by `;&`: in `case a in a) x ;& b) y ;; esac`, b is never
      // compared, and y runs after x.
      if (selected) break;
      await shell.yieldToUI();
      selected = casePatternMatches(await expandPattern(shell, pattern), value);
    }
    if (!selected) continue;
    last = await runSequence(shell, statements, input);
    output.add(last);
    if (isEnding(last) || op === ';;') break;
    // `;&` goes on with the next item whatever its pattern; the others test it again.
    selected = op === ';&';
  }
  return output.finish(last);
}

const DECLARATIONS = new Set(['declare', 'export', 'local', 'readonly', 'typeset']);

async function runDecl(
  shell: ShellRunner,
  { variant, options, assignments }: NodeOf<'decl'>,
): Promise<CommandResult> {
  if (!DECLARATIONS.has(variant)) throw new UnsupportedError(`${variant}: declaration not supported`, 2);
  // Attributes other than these change what a variable holds.
  const attribute = options.find((option) => !/^-[-gprx]+$/.test(option));
  // An option such as `-i` would change how a value is stored, so the declaration is refused
  // rather than carried out without it.
  if (attribute !== undefined) refuse(`${variant} ${attribute || 'of a computed name'}`);
  const isGlobal = variant === 'export' || variant === 'readonly' || options.join().includes('g');
  // Outside of locals the assignment simply stays: `export`, `readonly` and `-g` skip the
  // bookkeeping that undoes it when the function returns.
  const locals = isGlobal ? undefined : shell.locals;
  for (const assignment of assignments) {
    const { name, naked } = assignment;
    const isNewLocal = locals !== undefined && !locals.has(name);
    // The value from before is noted once for each name, so a second `local x` can't replace it
    // with a local one. It has to be noted before the assignment, which may itself read it: `local
    // x=$x` starts from the outer value. An unset variable is noted as undefined.
    if (isNewLocal) locals.set(name, shell.env.get(name));
    if (!naked) await assign(shell, assignment);
    else if (isNewLocal) shell.env.delete(name);
    else if (!shell.env.has(name)) shell.env.set(name, '');
  }
  return result();
}

function runFuncDecl(shell: ShellRunner, { name, body }: NodeOf<'funcdecl'>): CommandResult {
  if (!name || !body) return result('', 'function: invalid declaration\n', 2);
  shell.functions.set(name, body);
  return result();
}

async function assign(shell: ShellRunner, { name, append, value }: ShellAssignment): Promise<void> {
  refuseHome(shell, value);
  const text = await expandWord(shell, value);
  // Both texts may be within the limit and their sum beyond it, so the sum is checked again.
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
    // Without a command name the assignments last. The status is that of the last substitution:
    // `x=$(false)` answers 1 and `x=1` answers 0. A command whose words all expand to nothing ends
    // up here too.
    if (name === undefined) {
      for (const assignment of assignments) await assign(shell, assignment);
      return result('', '', shell.statement.exitCode);
    }
    // Variables set before a command last as long as the command.
    const names = assignments.map((assignment) => assignment.name);
    // The names are passed before anything is assigned, so that the values to go back to are the
    // old ones.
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
  // Functions come before commands, so a script that defines its own `ls` gets that one.
  const body = shell.functions.get(name);
  if (!body) return shell.dispatchCommand(name, args, input);
  // The caller's arguments and locals are kept here, because the call below replaces both on the
  // shared shell.
  const { positional, locals } = shell;
  shell.positional = args;
  shell.locals = new Map();
  const outcome = await shell.nested(() => runNode(shell, body, input));
  // Undoes the locals of this call, so it has to run while `shell.locals` is still the map of this
  // call. The caller's map is put back after that.
  restoreVariables(shell.env, shell.locals);
  Object.assign(shell, { positional, locals });
  // `return` has done its work once the function is left. Other signals, such as `exit`, go on to
  // the caller.
  return outcome.signal === 'return' ? { ...outcome, signal: undefined, signalDepth: undefined } : outcome;
}
