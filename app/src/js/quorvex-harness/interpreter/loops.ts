/** The three loops. The page gets its turns from the statements of every round. */

import type { CommandInput, CommandResult } from '../command.ts';
import { OutputCollector } from '../output.ts';
import { result } from '../results.ts';
import type { NodeOf } from '../syntax/tree.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { isEnding, runSequence } from './execution.ts';
import { expandWords } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

/** What becomes of a loop after a round of its body. */
function handleLoopSignal(outcome: CommandResult): { ends: boolean; outcome: CommandResult } {
  const { signal, signalDepth = 1, timedOut } = outcome;
  if (signal === undefined) return { ends: timedOut, outcome };
  if (signal === 'exit' || signal === 'return') return { ends: true, outcome };
  // A depth above one is meant for a loop further out.
  if (signalDepth > 1) return { ends: true, outcome: { ...outcome, signalDepth: signalDepth - 1 } };
  return { ends: signal === 'break', outcome: { ...outcome, signal: undefined, signalDepth: undefined } };
}

export async function runFor(
  shell: ShellRunner,
  node: NodeOf<'for'>,
  input: CommandInput,
): Promise<CommandResult> {
  if (!node.name) return result('', 'for: missing loop variable\n', 2);
  const values = await expandWords(shell, node.items);
  const output = new OutputCollector(shell.maxOutputBytes);
  let last = result();
  for (const value of values) {
    shell.env.set(node.name, value);
    const round = handleLoopSignal(await runSequence(shell, node.body, input));
    last = round.outcome;
    output.add(last);
    if (round.ends) break;
  }
  return output.finish(last);
}

export async function runCStyleFor(
  shell: ShellRunner,
  node: NodeOf<'cfor'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let last = result();
  await evaluateArithmetic(shell, node.init);
  while (!node.condition || (await evaluateArithmetic(shell, node.condition)) !== 0n) {
    const round = handleLoopSignal(await runSequence(shell, node.body, input));
    last = round.outcome;
    output.add(last);
    if (round.ends) break;
    await evaluateArithmetic(shell, node.post);
  }
  return output.finish(last);
}

/** All that one round leaves to the next once a form has failed, since no file changes after that. */
function stateOf({ env, positional, workdir }: ShellRunner, { position }: CommandInput): unknown[] {
  return [position, workdir, positional, env.size, ...[...env].flat()];
}

export async function runWhile(
  shell: ShellRunner,
  node: NodeOf<'while'>,
  input: CommandInput,
): Promise<CommandResult> {
  const output = new OutputCollector(shell.maxOutputBytes);
  let last = result();
  while (true) {
    const before = shell.trust.failure && stateOf(shell, input);
    // Every round goes on reading where the last one stopped, as `while read line` needs it.
    const condition = await shell.trust.testing(() => runSequence(shell, node.condition, input));
    output.add(condition);
    if (isEnding(condition)) {
      const { ends, outcome } = handleLoopSignal(condition);
      if (ends) return output.finish(outcome);
      continue;
    }
    if ((condition.exitCode === 0) === node.until) break;
    const round = handleLoopSignal(await runSequence(shell, node.body, input));
    last = round.outcome;
    output.add(last);
    if (round.ends) break;
    const after = before && stateOf(shell, input);
    // A round that changes nothing comes again and again: the form that failed was to end the loop, and the deadline
    // would lose all output.
    if (shell.trust.failure && before?.every((value, index) => value === after?.[index])) {
      last = { ...last, exitCode: shell.trust.failure.exitCode };
      break;
    }
  }
  return output.finish(last);
}
