import { decodeBytes, resolveEscapes } from '../../escapes.ts';
import {
  closeSet,
  compilePattern,
  escapePattern,
  type Pattern,
  refuseLazy,
  sedRegexToPattern,
} from '../../patterns/regex.ts';

export type Address =
  | { readonly kind: 'num'; readonly line: number }
  | { readonly kind: 'last' }
  | { readonly kind: 're'; readonly regex: Pattern };

interface Addressed {
  readonly addr1?: Address;
  /** A second address makes a range. */
  readonly addr2?: Address;
}

/** Literal texts, the numbers of groups (0 is the whole match), and the letters of `\U`, `\L`, `\u`, `\l` and `\E`. */
export type Replacement = readonly (string | number | { readonly casing: string })[];

export interface Substitution extends Addressed {
  readonly cmd: 's';
  readonly regex: Pattern;
  readonly replacement: Replacement;
  readonly printOnSub: boolean;
  readonly global: boolean;
  /** Which match to replace; 0 when no number was given. */
  readonly nth: number;
}

export type SedCommand = Substitution | (Addressed & { readonly cmd: 'p' | '=' | 'd' | 'q' });

/** A script that is refused; the message says what is wrong with it. */
export class ScriptError extends Error {
  override readonly name = 'ScriptError';
}

/** Throws `ScriptError`, or `PatternError` for a pattern that doesn't compile. */
export function sedParseScript(text: string, extended: boolean): SedCommand[] {
  const script = new ScriptReader(text);
  const commands: SedCommand[] = [];
  for (script.take(/[; \t\n]*/y); !script.atEnd; script.take(/[; \t\n]*/y)) {
    commands.push(readCommand(script, extended));
  }
  return commands;
}

function readCommand(script: ScriptReader, extended: boolean): SedCommand {
  const addresses = readAddresses(script, extended);
  script.take(/[ \t]*/y);
  const cmd = script.takeCharacter();
  switch (cmd) {
    case 'p':
    case '=':
    case 'd':
      return { ...addresses, cmd };
    case 'q':
      if (addresses.addr2) throw new ScriptError('command only uses one address: q');
      return { ...addresses, cmd };
    case 's':
      return { ...addresses, cmd, ...readSubstitution(script, extended) };
    default:
      throw new ScriptError(`unsupported command: ${cmd || '(end of script)'}`);
  }
}

function readAddresses(script: ScriptReader, extended: boolean): Addressed {
  const addr1 = readAddress(script, extended);
  if (!addr1) return {};
  const isRange = script.take(/,/y) !== '';
  const addr2 = isRange ? readAddress(script, extended) : undefined;
  if (isRange && !addr2) throw new ScriptError('unsupported expression: missing range end');
  // Line 0 exists only as the start of a range whose pattern may match on the first line already.
  if (addr1.kind === 'num' && addr1.line === 0 && addr2?.kind !== 're')
    throw new ScriptError('invalid usage of line address 0');
  return addr2 ? { addr1, addr2 } : { addr1 };
}

function readAddress(script: ScriptReader, extended: boolean): Address | undefined {
  if (script.take(/\$/y)) return { kind: 'last' };
  const digits = script.take(/\d+/y);
  if (digits) return { kind: 'num', line: Number(digits) };
  if (!script.take(/\//y)) return undefined;
  const { text } = script.takePattern('/');
  const ignoreCase = script.take(/I/y) !== '';
  return { kind: 're', regex: script.compile(text, extended, ignoreCase).regex };
}

function readSubstitution(script: ScriptReader, extended: boolean): Omit<Substitution, 'cmd'> {
  const delimiter = script.takeCharacter();
  const pattern = script.takePattern(delimiter);
  const replacement = script.takeDelimited(delimiter);
  if (!replacement.closed) throw new ScriptError('unterminated s command');
  const flags = script.take(/[A-Za-z0-9]*/y);
  const unknown = /[^gpiI\d]/.exec(flags)?.[0];
  if (unknown) throw new ScriptError(`unsupported flag of s: ${unknown}`);
  const { source, regex } = script.compile(pattern.text, extended, /i/i.test(flags));
  const substitution = {
    regex,
    replacement: sedReplacementToPattern(replacement.text),
    printOnSub: flags.includes('p'),
    global: flags.includes('g'),
    nth: Number(/\d+/.exec(flags)?.[0] ?? 0),
  };
  const groups = countGroups(source);
  const missing = substitution.replacement.find((part) => typeof part === 'number' && part > groups);
  if (missing !== undefined) throw new ScriptError(`invalid reference \\${missing} on s command's RHS`);
  return substitution;
}

export function sedReplacementToPattern(text: string): Replacement {
  const tokens = text.match(/(?:\\x[\da-fA-F]{1,2})+|\\[\s\S]?|&|[^\\&]+/g) ?? [];
  return tokens.map((token) => {
    if (token === '&') return 0;
    if (!token.startsWith('\\') || token === '\\') return token;
    const escaped = token.slice(1);
    if (/^\d$/.test(escaped)) return Number(escaped);
    if (/^[ULulE]$/.test(escaped)) return { casing: escaped };
    if (/^[cdo]$/.test(escaped)) throw new ScriptError(`unsupported escape in a replacement: ${token}`);
    return /^(?:[afnrtv]|x.+)$/.test(escaped) ? resolveEscapes(token, 'format') : escaped;
  });
}

/** An alternative that matches the empty text shows how many groups any match would carry. */
function countGroups(source: string): number {
  return (compilePattern(`${source}|`).exec('')?.groups.length ?? 1) - 1;
}

/** In a set a backslash before punctuation is a member itself: `[\/]` finds both separators of folders. */
function withBackslashesInSets(pattern: string): string {
  return pattern.replace(/\\.|\[\^?\]?(?:\\.|\[:\w+:\]|[^\]\\])*\]/g, (token) =>
    token.startsWith('[')
      ? token.replace(/\\([^\w[\]^-])/g, (_pair, member) => `\\\\${member === '\\' ? '' : member}`)
      : token,
  );
}

/** `\xEF\xBB\xBF` is one character of the text. */
function decodeHighBytes(sequences: string): string {
  return sequences === '\\\\' ? sequences : decodeBytes(sequences);
}

class ScriptReader {
  private index = 0;
  private readonly patterns: { source: string; regex: Pattern }[] = [];

  constructor(private readonly text: string) {}

  /** The empty pattern is the one that was used last, which only with a single one is the same on every line. */
  compile(text: string, extended: boolean, ignoreCase: boolean): { source: string; regex: Pattern } {
    if (text === '') {
      const [only, ...others] = this.patterns;
      if (!only || others.length > 0 || ignoreCase)
        throw new ScriptError('unsupported use of an empty pattern');
      return only;
    }
    // A character by its number would pass for a digit, or a letter, with more digits behind it.
    const numbered = text.match(/\\[do]\d+|\\./g)?.find((escaped) => escaped.length > 2);
    if (numbered) throw new ScriptError(`unsupported escape in a pattern: ${numbered}`);
    const source = sedRegexToPattern(
      withBackslashesInSets(text).replace(/\\\\|(?:\\x[89a-f][\da-f])+/gi, decodeHighBytes),
      extended,
    );
    refuseLazy(source);
    const compiled = { source, regex: compilePattern(source, { ignoreCase, longest: true }) };
    this.patterns.push(compiled);
    return compiled;
  }

  get atEnd(): boolean {
    return this.index >= this.text.length;
  }

  /** Takes what a sticky expression matches here, or nothing. */
  take(expression: RegExp): string {
    expression.lastIndex = this.index;
    const taken = expression.exec(this.text)?.[0] ?? '';
    this.index += taken.length;
    return taken;
  }

  /** The empty text at the end of the script. */
  takeCharacter(): string {
    const code = this.text.codePointAt(this.index);
    if (code === undefined) return '';
    const character = String.fromCodePoint(code);
    this.index += character.length;
    return character;
  }

  /** Like `takeDelimited`, but a delimiter between brackets belongs to the pattern: `s/[^/]*$//`. */
  takePattern(delimiter: string): { text: string; closed: boolean } {
    // In `s/[&/\]/\\&/` the backslash is a member, and the set ends there.
    const last = `\\\\(?=\\]${escapePattern(delimiter)})`;
    const set = `\\^?\\]?(?:(?!${last})\\\\.|\\[:\\w+:\\]|[^\\]\\\\\\n])*(?:${last})?\\]`;
    return this.takeDelimited(delimiter, new RegExp(set, 'y'));
  }

  /**
   * The text up to the delimiter, which is taken too. Backslash pairs pass as they are, but an escaped delimiter
   * stands bare: only `/` means the same either way.
   */
  takeDelimited(delimiter: string, insideBrackets?: RegExp): { text: string; closed: boolean } {
    let text = '';
    while (!this.atEnd) {
      const character = this.takeCharacter();
      if (character === delimiter) return { text, closed: true };
      if (character === '[' && insideBrackets) {
        text += `[${closeSet(this.take(insideBrackets))}`;
        continue;
      }
      if (character !== '\\') {
        text += character;
        continue;
      }
      const escaped = this.takeCharacter();
      text += escaped === delimiter && !'/&'.includes(delimiter) ? delimiter : `\\${escaped}`;
    }
    return { text, closed: false };
  }
}
