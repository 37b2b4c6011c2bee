/** `$name`, and what `${name...}` can make of it. */

import { globToPattern } from '../patterns/glob.ts';
import { compilePattern, matchAll } from '../patterns/regex.ts';
import { refuse, ShellError } from '../results.ts';
import type { ParameterPart, ShellWord } from '../syntax/tree.ts';
import { evaluateArithmetic } from './arithmetic.ts';
import { bounded, expandPattern, expandWord } from './expansion.ts';
import type { ShellRunner } from './runner.ts';

/** There is no process, but scripts name their temporary files after `$$`. */
const PROCESS_NUMBER = String(1_000 + Math.floor(Math.random() * 30_000));

export async function expandParam(shell: ShellRunner, part: ParameterPart): Promise<string> {
  const { name, op } = part;
  const value = parameterText(shell, name);
  if (/^:?[-+=?]$/.test(op)) return chooseText(shell, part, value);
  const isList = name === '@' || name === '*';
  if (value === undefined && !isList && shell.flags.has('nounset'))
    throw new ShellError(`${name}: unbound variable`);
  const text = value ?? '';
  if (part.length) return String(isList ? shell.positional.length : [...text].length);
  if (op === '') return text;
  if (isList) return refuse(`\${${name}${op}...}`);
  if (op === ':') return sliceText(shell, part, text);
  if (/^[#%/]/.test(op)) await shell.yieldToUI();
  if (/^[#%]/.test(op)) return trimText(text, op, await expandPattern(shell, part.value));
  if (op.startsWith('/')) return replaceText(shell, part, text);
  if (!/^[\^,]/.test(op) || part.value?.parts.length) return refuse(`\${${name}${op}...}`);
  const end = op.length === 2 ? text.length : 1;
  const start = text.slice(0, end);
  return (op.startsWith('^') ? start.toUpperCase() : start.toLowerCase()) + text.slice(end);
}

function parameterText({ env, positional, lastExitCode }: ShellRunner, name: string): string | undefined {
  if (/^\d+$/.test(name)) return name === '0' ? 'bash' : positional[Number(name) - 1];
  switch (name) {
    case '?':
      return String(lastExitCode);
    case '#':
      return String(positional.length);
    case '@':
    case '*': {
      const separator = name === '*' ? (env.get('IFS') ?? ' ').charAt(0) : ' ';
      return positional.length > 0 ? positional.join(separator) : undefined;
    }
    case '$':
      return PROCESS_NUMBER;
    case 'RANDOM':
      return env.get(name) ?? String(Math.floor(Math.random() * 32_768));
    // If these were taken for empty, `mkdir out && cd "$_"` would stay where it is and report success.
    case '_':
    case 'BASH_REMATCH':
    case 'BASH_SOURCE':
    case 'PIPESTATUS':
      return refuse(`$${name}`);
    case 'HOSTNAME':
    case 'LINENO':
    case 'SECONDS':
      return env.get(name) ?? refuse(`$${name}`);
    default:
      return env.get(name);
  }
}

/**
 * The word that stands in for a parameter, or adds to it, by the operators `-` and `+`. A colon makes an empty value
 * count as missing.
 */
export function chosenWord(shell: ShellRunner, { name, op, value }: ParameterPart): ShellWord | undefined {
  if (!/^:?[-+]$/.test(op)) return undefined;
  return isUsable(parameterText(shell, name), op) === op.endsWith('+') ? value : undefined;
}

function isUsable(value: string | undefined, op: string): value is string {
  return value !== undefined && !(op.startsWith(':') && value === '');
}

/** The operators that choose between the value and their word. */
async function chooseText(shell: ShellRunner, part: ParameterPart, value?: string): Promise<string> {
  const { name, op, value: word } = part;
  const usable = isUsable(value, op);
  if (op.endsWith('+')) return usable ? expandWord(shell, word) : '';
  if (usable) return value;
  const text = await expandWord(shell, word);
  if (op.endsWith('?')) throw new ShellError(text || `${name}: parameter null or not set`);
  if (op.endsWith('=')) shell.env.set(name, text);
  return text;
}

async function sliceText(shell: ShellRunner, { name, slice }: ParameterPart, text: string): Promise<string> {
  const characters = [...text];
  const offset = Number(await evaluateArithmetic(shell, slice?.offset));
  const start = offset < 0 ? characters.length + offset : offset;
  if (start < 0 || start > characters.length) return '';
  const length = slice?.length ? Number(await evaluateArithmetic(shell, slice.length)) : characters.length;
  const end = length < 0 ? characters.length + length : start + length;
  if (end < start) throw new ShellError(`${name}: substring expression < 0`);
  return characters.slice(start, end).join('');
}

/** `#` and `%` take the shortest match off the start and the end, `##` and `%%` the longest. */
function trimText(text: string, op: string, glob: string): string {
  if (op.startsWith('#')) {
    return text.slice(compilePattern(`^${globToPattern(glob, op === '#')}`).exec(text)?.end ?? 0);
  }
  const kept = op === '%' ? '[^]*' : '[^]*?';
  return compilePattern(`^(${kept})${globToPattern(glob)}$`).exec(text)?.groups[1] ?? text;
}

async function replaceText(shell: ShellRunner, part: ParameterPart, text: string): Promise<string> {
  const first = part.value?.parts[0];
  const anchor = (part.op === '/' && first?.type === 'bare' && /^[#%]/.exec(first.value)?.[0]) || '';
  const glob = (await expandPattern(shell, part.value)).slice(anchor.length);
  // What an unquoted `&` stands for depends on the version of Bash.
  if (part.replacement?.parts.some((piece) => piece.type === 'bare' && piece.value.includes('&'))) {
    refuse('an unquoted & in a replacement');
  }
  const replacement = await expandWord(shell, part.replacement);
  if (glob === '' && anchor === '') return text;
  const pattern = compilePattern(
    `${anchor === '#' ? '^' : ''}${globToPattern(glob)}${anchor === '%' ? '$' : ''}`,
  );
  let replaced = '';
  let copied = 0;
  for (const { index, end } of matchAll(pattern, text)) {
    replaced = bounded(replaced + text.slice(copied, index) + replacement);
    copied = end;
    if (part.op === '/') break;
    await shell.yieldToUI();
  }
  return replaced + text.slice(copied);
}
