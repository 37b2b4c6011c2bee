/**
 * Turns words into texts. Expansions run one after another, in the order of the words, so that their side effects do
 * too.
 */

import { MAX_WORD_LENGTH } from '../limits.ts';
import { escapeGlob } from '../patterns/glob.ts';
import { refuse, ShellError } from '../results.ts';
import type { ShellAssignment, ShellNode, ShellWord, SimpleCommand, WordPart } from '../syntax/tree.ts';
import { expandVariables, trimFinal } from '../text.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { runSequence } from './execution.ts';
import { FIELDS_PER_PAUSE, FieldSplitter, type Piece } from './fields.ts';
import { expandGlob, isFilePattern } from './globbing.ts';
import { chosenWord, expandParam } from './parameters.ts';
import { type ExpandedRedirect, expandRedirects } from './redirects.ts';
import type { ShellRunner } from './runner.ts';

export interface ExpandedCommand {
  /** Assignments stay words: each is expanded when it is assigned and sees the ones before it. */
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
  for (const word of words) {
    await shell.pause();
    fields.push(await expandWordFields(shell, word));
  }
  return fields.flat();
}

/** The words that one word of the source becomes: split and matched with files where it isn't quoted. */
export async function expandWordFields(shell: ShellRunner, word: ShellWord): Promise<string[]> {
  refuseHome(shell, word);
  const fields = new FieldSplitter(() => shell.yieldToUI(), shell.env.get('IFS'));
  for (const part of word.parts) await addPart(shell, part, fields, 'literal');
  const expanded: string[] = [];
  for (const [index, pieces] of fields.finish().entries()) {
    if (index % FIELDS_PER_PAUSE === 0 && index > 0) await shell.yieldToUI();
    const isPattern = !shell.flags.has('noglob') && isFilePattern(joinPieces(pieces, () => '_'));
    const matches = isPattern
      ? await expandGlob(shell, joinPieces(pieces, escapeGlob), shell.statement.isShown)
      : [];
    if (matches.length === 0) expanded.push(joinPieces(pieces, String));
    for (const match of matches) expanded.push(match);
  }
  return expanded;
}

/** `bareText` says what unquoted text is: part of the source, or of the word that a parameter falls back to. */
async function addPart(
  shell: ShellRunner,
  part: WordPart,
  fields: FieldSplitter,
  bareText: 'literal' | 'expanded',
): Promise<void> {
  if (listsArguments(part)) {
    for (const [index, argument] of shell.positional.entries()) {
      if (index > 0) fields.endField();
      await fields.add(argument, isQuoted(part) ? 'quoted' : 'expanded');
    }
    return;
  }
  const chosen = part.type === 'var' && !part.quoted && chosenWord(shell, part);
  if (chosen) {
    refuseHome(shell, chosen);
    for (const inner of chosen.parts) await addPart(shell, inner, fields, 'expanded');
    return;
  }
  const origin = isQuoted(part) ? 'quoted' : part.type === 'bare' ? bareText : 'expanded';
  await fields.add(await expandPart(shell, part), origin);
}

function listsArguments(part: WordPart): boolean {
  if (part.type !== 'var' || part.op !== '' || part.length) return false;
  return part.name === '@' || (part.name === '*' && !part.quoted);
}

/** There is no home folder. To a script that only reads `~` is text; `mkdir -p ~/x` must not make a folder `~`. */
export function refuseHome({ trust }: ShellRunner, { parts: [first] }: ShellWord): void {
  if (!trust.onlyReads && first?.type === 'bare' && /^~(?:\/|$)/.test(first.value)) refuse('~');
}

function isQuoted(part: WordPart): boolean {
  return 'quoted' in part ? part.quoted : part.type !== 'bare';
}

function joinPieces(pieces: readonly Piece[], protect: (text: string) => string): string {
  let joined = '';
  for (const { text, isQuoted } of pieces) joined += isQuoted ? protect(text) : text;
  return bounded(joined);
}

export function expandWord(shell: ShellRunner, word: ShellWord | undefined): Promise<string> {
  return expandPattern(shell, word, String);
}

/** A word as a pattern, in which what was quoted stands for itself. */
export async function expandPattern(
  shell: ShellRunner,
  word: ShellWord | undefined,
  protect: (text: string) => string = escapeGlob,
): Promise<string> {
  const pieces: Piece[] = [];
  for (const part of word?.parts ?? [])
    pieces.push({ text: await expandPart(shell, part), isQuoted: isQuoted(part) });
  return joinPieces(pieces, protect);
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
    case 'unsupported':
      return refuse(part.value);
    default:
      return expandVariables(part.value, shell.env);
  }
}

/** Standard output without its last line ends. Errors and status go to the statement that holds the word. */
async function expandCommandSubstitution(
  shell: ShellRunner,
  statements: readonly ShellNode[],
): Promise<string> {
  const { statement } = shell;
  const { stdout, stderr, exitCode } = await shell.captured(() =>
    shell.withSubshell(() => {
      shell.flags.delete('errexit');
      return runSequence(shell, statements, statement.input);
    }),
  );
  statement.stderr += stderr;
  statement.exitCode = exitCode;
  shell.lastExitCode = exitCode;
  return trimFinal(stdout, '\n');
}
