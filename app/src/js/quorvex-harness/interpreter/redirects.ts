import type { CommandInput, CommandResult } from '../command.ts';
import { inputOf } from '../input.ts';
import { capResult } from '../output.ts';
import { isDevNull } from '../paths.ts';
import { result } from '../results.ts';
import type { ShellRedirect } from '../syntax/tree.ts';
import { expandWord } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

export interface ExpandedRedirect extends Omit<ShellRedirect, 'target'> {
  target: string;
}

export async function expandRedirects(
  shell: ShellRunner,
  redirects: readonly ShellRedirect[],
): Promise<ExpandedRedirect[]> {
  const expanded: ExpandedRedirect[] = [];
  for (const redirect of redirects) {
    expanded.push({ ...redirect, target: await expandWord(shell, redirect.target) });
  }
  return expanded;
}

interface Output {
  /** A path, or the other stream as `&1` and `&2`. */
  target: string;
  append: boolean;
}

interface Redirection {
  input: CommandInput;
  stdout?: Output;
  stderr?: Output;
}

/** Runs something with its streams redirected. A file is written when all is done, also when there is no output. */
export async function withRedirects(
  shell: ShellRunner,
  redirects: readonly ExpandedRedirect[],
  input: CommandInput,
  execute: (input: CommandInput) => Promise<CommandResult>,
): Promise<CommandResult> {
  const redirection: Redirection = { input };
  for (const redirect of redirects) {
    const refusal = await addRedirect(shell, redirect, redirection);
    if (refusal) return refusal;
  }
  const run = () => execute(redirection.input);
  const outcome = redirection.stdout ? await shell.captured(run) : await run();
  return capResult(await deliver(shell, outcome, redirection), shell.maxOutputBytes);
}

/** Gives a result only when the redirection can't be made: then nothing runs. */
async function addRedirect(
  shell: ShellRunner,
  { kind, target, heredoc = '', heredocWord, expandHeredoc }: ExpandedRedirect,
  redirection: Redirection,
): Promise<CommandResult | undefined> {
  switch (kind) {
    case '<':
      redirection.input = inputOf(isDevNull(target) ? '' : await shell.readFile(target));
      return;
    case '<<':
      redirection.input = inputOf(expandHeredoc ? await expandWord(shell, heredocWord) : heredoc);
      return;
    case '<<<':
      redirection.input = inputOf(`${target}\n`);
      return;
    case '&>':
    case '&>>':
      redirection.stdout = { target, append: kind === '&>>' };
      redirection.stderr = redirection.stdout;
      return;
    case '>':
    case '>>':
    case '2>':
    case '2>>':
      return addOutput(kind.startsWith('2') ? 'stderr' : 'stdout', target, kind.endsWith('>>'), redirection);
    default:
      return result('', `unsupported redirect: ${kind}\n`, 2);
  }
}

function addOutput(
  stream: 'stdout' | 'stderr',
  target: string,
  append: boolean,
  redirection: Redirection,
): CommandResult | undefined {
  const [own, other] = stream === 'stdout' ? ['&1', '&2'] : ['&2', '&1'];
  if (target === own) return;
  const descriptor = target === other ? undefined : /^&(.+)/.exec(target)?.[1];
  if (descriptor === undefined) redirection[stream] = { target, append };
  // Closing a stream loses what is written to it.
  else if (descriptor === '-') redirection[stream] = { target: '/dev/null', append };
  else if (stream === 'stdout' && !/^\d+$/.test(descriptor)) {
    redirection.stdout = { target: descriptor, append };
    redirection.stderr = redirection.stdout;
  } else return result('', `${descriptor}: Bad file descriptor\n`, 1);
}

async function deliver(
  shell: ShellRunner,
  outcome: CommandResult,
  { stdout: out, stderr: errors }: Redirection,
): Promise<CommandResult> {
  let { stdout, stderr } = outcome;
  if (out?.target === '&2') return { ...outcome, stdout: '', stderr: stderr + stdout };
  const joined = errors?.target === '&1';
  if (joined) {
    stdout += stderr;
    stderr = '';
  }
  if (out) {
    await write(shell, out.target, stdout, out.append);
    stdout = '';
  }
  if (errors && !joined) {
    // Both streams may go to one file; the second must not wipe out the first.
    await write(shell, errors.target, stderr, errors.append || errors.target === out?.target);
    stderr = '';
  }
  return { ...outcome, stdout, stderr };
}

async function write(shell: ShellRunner, path: string, text: string, append: boolean): Promise<void> {
  if (!isDevNull(path)) await shell.writeFile(path, text, append);
}
