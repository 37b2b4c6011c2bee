/**
 * Turns words into texts. Expansions run one after another, in the order of the words, so that their side effects do
 * too. Nothing is split at white space, and `~` means nothing.
 */

import { noInput } from '../input.ts';
import { MAX_WORD_LENGTH } from '../limits.ts';
import { ShellError } from '../results.ts';
import type {
  ParameterPart,
  ShellAssignment,
  ShellNode,
  ShellWord,
  SimpleCommand,
  WordPart,
} from '../syntax/tree.ts';
import { expandVariables, trimFinal } from '../text.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { runSequence } from './execution.ts';
import { expandGlob, isFilePattern } from './globbing.ts';
import { type ExpandedRedirect, expandRedirects } from './redirects.ts';
import type { ShellRunner } from './runner.ts';

export interface ExpandedCommand {
  /** Still words: each is expanded when it is assigned and sees the ones before it. */
  assignments: readonly ShellAssignment[];
  args: string[];
  redirects: ExpandedRedirect[];
}

export async function expandCommand(shell: ShellRunner, command: SimpleCommand): Promise<ExpandedCommand> {
  return {
    assignments: command.assignments,
    args: await expandWords(shell, command.args),
    redirects: await expandRedirects(shell, command.redirects),
  };
}

export async function expandWords(shell: ShellRunner, words: readonly ShellWord[]): Promise<string[]> {
  const fields: string[][] = [];
  for (const word of words) fields.push(await expandWordFields(shell, word));
  return fields.flat();
}

/** One text, or the files that an unquoted pattern matches. */
async function expandWordFields(shell: ShellRunner, word: ShellWord): Promise<string[]> {
  const text = await expandWord(shell, word);
  if (word.quoted || !isFilePattern(text)) return [text];
  const matches = await expandGlob(shell, text);
  return matches.length > 0 ? matches : [text];
}

export async function expandWord(shell: ShellRunner, word: ShellWord | undefined): Promise<string> {
  let text = '';
  for (const part of word?.parts ?? []) text += await expandPart(shell, part);
  return bounded(text);
}

/** Gives back a text that may have grown, and fails when it has grown beyond reason. */
export function bounded(text: string): string {
  if (text.length > MAX_WORD_LENGTH) throw new ShellError('word or variable too long');
  return text;
}

async function expandPart(shell: ShellRunner, part: WordPart): Promise<string> {
  switch (part.type) {
    case 'single':
      return part.value;
    case 'var':
      return expandParam(shell, part);
    case 'cmdsubst':
      return expandCommandSubstitution(shell, part.statements);
    case 'arithm':
      return String(await evaluateArithmetic(shell, part.expr));
    default:
      return expandVariables(part.value, shell.env);
  }
}

async function expandParam(shell: ShellRunner, part: ParameterPart): Promise<string> {
  const { name, op } = part;
  const present = shell.env.has(name) || name === '?';
  const current = parameterText(shell, name);
  // The operator's word is expanded whether it is used or not; its side effects always happen.
  const word = part.value ? await expandWord(shell, part.value) : '';
  if (part.length) return String(current.length);
  // A colon makes an empty value count as missing.
  const usable = op.startsWith(':') ? current !== '' : present;
  switch (op) {
    case '-':
    case ':-':
      return usable ? current : word;
    case '+':
    case ':+':
      return usable ? word : '';
    case '=':
    case ':=':
      if (!usable) shell.env.set(name, word);
      return parameterText(shell, name);
    case '?':
    case ':?':
      if (!usable) throw new ShellError(word || `${name}: parameter null or not set`);
      return current;
    default:
      return current;
  }
}

/** Of the special parameters only `$?` exists. */
function parameterText(shell: ShellRunner, name: string): string {
  return name === '?' ? String(shell.lastExitCode) : (shell.env.get(name) ?? '');
}

/** Standard output without its last line ends. Everything else about the commands is forgotten. */
async function expandCommandSubstitution(
  shell: ShellRunner,
  statements: readonly ShellNode[],
): Promise<string> {
  const { lastExitCode } = shell;
  const { stdout } = await shell.captured(() =>
    shell.withSubshell(() => runSequence(shell, statements, noInput())),
  );
  shell.lastExitCode = lastExitCode;
  return trimFinal(stdout, '\n');
}
