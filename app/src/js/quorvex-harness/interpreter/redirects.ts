import type { CommandInput, CommandResult } from '../command.ts';
import { inputOf } from '../input.ts';
import { capResult } from '../output.ts';
import { isDevNull } from '../paths.ts';
import { refuse, UnsupportedError } from '../results.ts';
import type { ShellRedirect } from '../syntax/tree.ts';
import { expandWord, expandWordFields } from './expansion.ts';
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
    const [target, ...others] = redirect.kind.startsWith('<<')
      ? [await expandWord(shell, redirect.target)]
      : await expandWordFields(shell, redirect.target);
    if (target === undefined || others.length > 0) throw new UnsupportedError('ambiguous redirect');
    expanded.push({ ...redirect, target });
  }
  return expanded;
}

interface OutputFile {
  path: string;
  append: boolean;
}

export interface OpenFile extends OutputFile {
  workdir: string;
  /** The file is known to be writable. */
  isChecked?: boolean;
}

/** Where a stream goes: into a file, or where one of the two streams went before. */
type Output = OutputFile | 'stdout' | 'stderr';

interface Redirection {
  input: CommandInput;
  stdout: Output;
  stderr: Output;
  /** Every file that was named, also one that a later redirection has replaced. */
  files: OutputFile[];
}

/** Runs something with its streams redirected. A file is written when all is done, also when there is no output. */
export async function withRedirects(
  shell: ShellRunner,
  redirects: readonly ExpandedRedirect[],
  input: CommandInput,
  execute: (input: CommandInput) => Promise<CommandResult>,
): Promise<CommandResult> {
  const redirection: Redirection = { input, stdout: 'stdout', stderr: 'stderr', files: [] };
  for (const redirect of redirects) await addRedirect(shell, redirect, redirection);
  const run = () => execute(redirection.input);
  const { stdout } = redirection;
  const isUsed = typeof stdout === 'object' && !isDevNull(stdout.path);
  const { workdir, openFiles } = shell;
  shell.openFiles = [
    ...openFiles,
    ...redirection.files.filter(({ path }) => !isDevNull(path)).map((file) => ({ ...file, workdir })),
  ];
  const outcome = await shell.trust.showing(
    () =>
      (stdout === 'stdout' ? run() : shell.captured(run, isUsed ? 'script' : 'excerpt')).catch((error) =>
        shell.trust.failAlone(error),
      ),
    // A file that takes both streams is a log, and gets the message of a command that doesn't exist.
    ({ stderr }) => isUsed && redirection.stderr === stdout && stderr !== '',
  );
  shell.openFiles = openFiles;
  // The names mean what they meant before a `cd` among the commands.
  const reached = shell.workdir;
  shell.workdir = workdir;
  const delivered = await deliver(shell, outcome, redirection);
  shell.workdir = reached;
  return capResult(delivered, shell.maxOutputBytes);
}

async function addRedirect(
  shell: ShellRunner,
  { kind, fd, target, heredoc = '', heredocWord, expandHeredoc }: ExpandedRedirect,
  redirection: Redirection,
): Promise<void> {
  if (!(kind.startsWith('<') ? /^0?$/ : /^[12]?$/).test(fd)) refuse(`file descriptor ${fd}`);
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
    case '2>':
    case '2>>':
      redirection.stderr = openOutput(target, kind === '2>>', redirection);
      return;
    case '>':
    case '>>':
    case '&>':
    case '&>>':
      redirection.stdout = openOutput(target, kind.endsWith('>>'), redirection);
      // `>& file` is the older spelling of `&> file`.
      if (kind.startsWith('&') || /^&[^\d-]/.test(target)) redirection.stderr = redirection.stdout;
      return;
    default:
      throw new UnsupportedError(`unsupported redirect: ${kind}`, 2);
  }
}

function openOutput(target: string, append: boolean, { stdout, stderr, files }: Redirection): Output {
  if (target === '&1' || target === '/dev/stdout') return stdout;
  if (target === '&2' || target === '/dev/stderr') return stderr;
  if (/^&\d+$/.test(target)) refuse(`file descriptor ${target.slice(1)}`);
  // Closing a stream loses what is written to it.
  const path = target === '&-' ? '/dev/null' : target.replace(/^&/, '');
  // Both streams may name one file; the second must not wipe out the first.
  const file = files.find((known) => known.path === path) ?? { path, append };
  if (!files.includes(file)) files.push(file);
  return file;
}

async function deliver(shell: ShellRunner, outcome: CommandResult, to: Redirection): Promise<CommandResult> {
  const textFor = (output: Output) =>
    (to.stdout === output ? outcome.stdout : '') + (to.stderr === output ? outcome.stderr : '');
  for (const file of to.files) {
    if (!isDevNull(file.path)) await shell.writeFile(file.path, textFor(file), file.append);
  }
  return { ...outcome, stdout: textFor('stdout'), stderr: textFor('stderr') };
}
