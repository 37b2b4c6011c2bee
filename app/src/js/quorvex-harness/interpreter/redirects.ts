import type { CommandInput, CommandResult } from '../command.ts';
import { inputOf } from '../input.ts';
import { MAX_CAPTURED_BYTES } from '../limits.ts';
import { capResult, OutputStream, pour } from '../output.ts';
import { isDevNull } from '../paths.ts';
import { refuse, refuseExcess, UnsupportedError } from '../results.ts';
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

/** A file that a redirection names, with what goes into it. It is written when all is done. */
export class OpenFile extends OutputStream {
  /** The file is known to be writable. */
  isChecked = false;

  constructor(
    readonly path: string,
    readonly append: boolean,
    /** The folder that the path is meant from. */
    readonly workdir: string,
  ) {
    super(MAX_CAPTURED_BYTES);
  }

  override add(text: string): void {
    if (isDevNull(this.path)) return;
    if (this.text.length + text.length > MAX_CAPTURED_BYTES) refuseExcess();
    super.add(text);
  }
}

/** Where a stream goes: into a file, or where one of the two streams went before. */
type Output = OpenFile | 'stdout' | 'stderr';

interface Redirection {
  input: CommandInput;
  stdout: Output;
  stderr: Output;
  /** Every file that was named, also one that a later redirection has replaced. */
  files: OpenFile[];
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
  const { input: ownInput, stdout, stderr, files } = redirection;
  const isLost = typeof stdout === 'object' && isDevNull(stdout.path);
  const isUsed = typeof stdout === 'object' && !isLost;
  const { workdir, openFiles, streams, maxOutputBytes } = shell;
  // One record for each stream, so that what goes into one place stays in its order.
  const results = { stdout: new OutputStream(maxOutputBytes), stderr: new OutputStream(maxOutputBytes) };
  const streamOf = (output: Output) =>
    typeof output === 'object' ? output : (streams[output] ?? results[output]);
  const targets = { stdout: streamOf(stdout), stderr: streamOf(stderr) };
  const run = () => {
    // `sort < f > f` empties the file in Bash.
    if (ownInput.position < ownInput.text.length) shell.refuseOpen(ownInput.path);
    return shell.writingTo(targets, () => execute(ownInput));
  };
  shell.openFiles = [...openFiles, ...files.filter(({ path }) => !isDevNull(path))];
  const outcome = await shell.trust
    .showing(
      async () => {
        const audience = isUsed ? 'script' : isLost ? 'nobody' : 'excerpt';
        const running = stdout === 'stdout' ? run() : shell.captured(run, audience);
        return pour(await running.catch((error) => shell.trust.failAlone(error)), targets);
      },
      // A file that takes both streams is a log, and gets the message of a command that doesn't exist.
      () => isUsed && stderr === stdout && stdout.hasErrors,
    )
    .finally(() => {
      shell.openFiles = openFiles;
    });
  // The names mean what they meant before a `cd` among the commands.
  const reached = shell.workdir;
  shell.workdir = workdir;
  let { exitCode } = outcome;
  for (const { path, text, append } of files) {
    const refused = await shell
      .writeFile(path, text, append)
      .catch((error: unknown) => shell.trust.failAlone(error));
    if (!refused) continue;
    results.stderr.add(refused.stderr);
    exitCode = refused.exitCode;
  }
  shell.workdir = reached;
  return capResult(
    { ...outcome, exitCode, stdout: results.stdout.text, stderr: results.stderr.text },
    shell.maxOutputBytes,
  );
}

async function addRedirect(
  shell: ShellRunner,
  { kind, fd, target, heredoc = '', heredocWord, expandHeredoc }: ExpandedRedirect,
  redirection: Redirection,
): Promise<void> {
  if (!(kind.startsWith('<') ? /^0?$/ : /^[12]?$/).test(fd)) refuse(`file descriptor ${fd}`);
  switch (kind) {
    case '<':
      redirection.input = inputOf(isDevNull(target) ? '' : await shell.readFile(target), target);
      return;
    case '<<':
      redirection.input = inputOf(expandHeredoc ? await expandWord(shell, heredocWord) : heredoc);
      return;
    case '<<<':
      redirection.input = inputOf(`${target}\n`);
      return;
    case '2>':
    case '2>>':
      redirection.stderr = openOutput(shell, target, kind === '2>>', redirection);
      return;
    case '>':
    case '>>':
    case '&>':
    case '&>>':
      redirection.stdout = openOutput(shell, target, kind.endsWith('>>'), redirection);
      // `>& file` is the older spelling of `&> file`.
      if (kind.startsWith('&') || /^&[^\d-]/.test(target)) redirection.stderr = redirection.stdout;
      return;
    default:
      throw new UnsupportedError(`unsupported redirect: ${kind}`, 2);
  }
}

function openOutput(
  { workdir }: ShellRunner,
  target: string,
  append: boolean,
  { stdout, stderr, files }: Redirection,
): Output {
  if (target === '&1' || target === '/dev/stdout') return stdout;
  if (target === '&2' || target === '/dev/stderr') return stderr;
  if (/^&\d+$/.test(target)) refuse(`file descriptor ${target.slice(1)}`);
  // Closing a stream loses what is written to it.
  const path = target === '&-' ? '/dev/null' : target.replace(/^&/, '');
  // Both streams may name one file; the second must not wipe out the first.
  const file = files.find((known) => known.path === path) ?? new OpenFile(path, append, workdir);
  if (!files.includes(file)) files.push(file);
  return file;
}
