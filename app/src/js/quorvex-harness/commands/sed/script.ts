import { compilePattern, type Pattern, sedRegexToPattern } from '../../patterns/regex.ts';

export type Address =
  | { readonly kind: 'num'; readonly line: number }
  | { readonly kind: 'last' }
  | { readonly kind: 're'; readonly regex: Pattern };

interface Addressed {
  readonly addr1?: Address;
  /** Its presence makes a range. */
  readonly addr2?: Address;
}

/** Literal texts, and the numbers of the groups to put between them; 0 is the whole match. */
export type Replacement = readonly (string | number)[];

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
    case 'q':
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
  return { kind: 're', regex: compilePattern(sedRegexToPattern(text, extended), { ignoreCase }) };
}

function readSubstitution(script: ScriptReader, extended: boolean): Omit<Substitution, 'cmd'> {
  const delimiter = script.takeCharacter();
  const pattern = script.takePattern(delimiter);
  const replacement = script.takeDelimited(delimiter);
  if (!replacement.closed) throw new ScriptError('unterminated s command');
  const flags = script.take(/[A-Za-z0-9]*/y);
  const source = sedRegexToPattern(pattern.text, extended);
  const substitution = {
    regex: compilePattern(source, { ignoreCase: /i/i.test(flags) }),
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
  const parts: (string | number)[] = [];
  let literal = '';
  const reference = (group: number) => {
    if (literal !== '') parts.push(literal);
    literal = '';
    parts.push(group);
  };
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    if (character === '&') reference(0);
    else if (character !== '\\') literal += character;
    else {
      const escaped = text.charAt(++index);
      if (/[1-9]/.test(escaped)) reference(Number(escaped));
      else if (escaped === 'n') literal += '\n';
      else if (escaped === 't') literal += '\t';
      else literal += escaped || '\\';
    }
  }
  if (literal !== '') parts.push(literal);
  return parts;
}

/** An alternative that matches the empty text shows how many groups any match would carry. */
function countGroups(source: string): number {
  return (compilePattern(`${source}|`).exec('')?.groups.length ?? 1) - 1;
}

class ScriptReader {
  private index = 0;

  constructor(private readonly text: string) {}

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
    return this.takeDelimited(delimiter, /\^?\]?(?:\\.|\[:\w+:\]|[^\]\\\n])*\]/y);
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
        text += `[${this.take(insideBrackets)}`;
        continue;
      }
      if (character !== '\\') {
        text += character;
        continue;
      }
      const escaped = this.takeCharacter();
      text += escaped === delimiter && delimiter !== '/' ? delimiter : `\\${escaped}`;
    }
    return { text, closed: false };
  }
}
