import type { ShellWord } from './tree.ts';

/** Where a literal stands decides what a backslash in it protects. */
export type LiteralPlace =
  | 'word'
  /** The word of a parameter expansion, whose closing brace can be protected too. */
  | 'operand'
  | 'quotes'
  | 'here-document'
  | 'tabbed here-document'
  /** Right side of `==` and pattern of a `case`. */
  | 'pattern'
  /** Right side of `=~`, where the backslash belongs to the expression. */
  | 'regex';

const PROTECTED: Readonly<Record<LiteralPlace, string>> = {
  // Other backslashes stay, since they separate the folders of a Windows path.
  word: '$`\'" \t|&;<>()',
  operand: '$`\'" \t|&;<>(){}',
  pattern: '$`\'" \t|&;<>()',
  quotes: '$`\\"',
  'here-document': '$`\\',
  'tabbed here-document': '$`\\',
  regex: '',
};

/**
 * Adds a literal, dropping the backslashes that protect something. A protected dollar sign becomes a part that is
 * never expanded.
 */
export function addLiteral(text: string, place: LiteralPlace, first: boolean, word: ShellWord): void {
  const source = place === 'tabbed here-document' ? stripLeadingTabs(text, first) : text;
  const type = place === 'quotes' ? 'double' : 'bare';
  let literal = '';
  const addProtected = (value: string) => {
    if (literal !== '') word.parts.push({ type, value: literal });
    word.parts.push({ type: 'single', value });
    literal = '';
  };
  let index = 0;
  for (let slash = source.indexOf('\\'); slash >= 0; slash = source.indexOf('\\', index)) {
    literal += source.slice(index, slash);
    const next = source.charAt(slash + 1);
    index = slash + 2;
    if (place === 'regex') addProtected(`\\${next}`);
    else if (first && slash === 0 && isWildcard(next) && place === 'pattern') addProtected(`[${next}]`);
    else if (first && slash === 0 && isWildcard(next) && place === 'word') {
      word.quoted = true;
      literal += next;
    } else if (next === '' || !PROTECTED[place].includes(next)) literal += `\\${next}`;
    else if (next === '$') addProtected(next);
    else literal += next;
  }
  literal += source.slice(index);
  if (literal !== '') word.parts.push({ type, value: literal });
}

function isWildcard(character: string): boolean {
  return character === '*' || character === '?';
}

function stripLeadingTabs(text: string, first: boolean): string {
  const lines = text.replace(/\n\t+/g, '\n');
  return first ? lines.replace(/^\t+/, '') : lines;
}

const ESCAPES: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  e: '\x1b',
  E: '\x1b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
};

/** The text of `$'...'`. */
export function unescapeDollarQuotes(text: string): string {
  return text.replace(
    /\\(?:u([0-9a-fA-F]{4})|x([0-9a-fA-F]{1,2})|([0-7]{1,3})|([\s\S]))/g,
    (_all, unicode?: string, hex?: string, octal?: string, other = '') => {
      if (octal) return String.fromCharCode(Number.parseInt(octal, 8));
      const code = unicode ?? hex;
      return code ? String.fromCharCode(Number.parseInt(code, 16)) : (ESCAPES[other] ?? other);
    },
  );
}
