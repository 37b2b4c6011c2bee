import type { ShellWord } from './tree.ts';

/** Where a literal stands decides what a backslash in it protects. */
export type LiteralPlace =
  | 'word'
  /** The word of a parameter expansion, whose closing brace can be protected too. */
  | 'operand'
  | 'quotes'
  | 'here-document'
  | 'tabbed here-document'
  /** Right side of `==`, pattern of a `case`, and the words that cut or replace in a parameter. */
  | 'pattern'
  /** Right side of `=~`, where the backslash belongs to the expression. */
  | 'regex';

const PROTECTED: Readonly<Record<Exclude<LiteralPlace, 'pattern' | 'regex'>, string>> = {
  // Other backslashes stay, since they separate the folders of a Windows path.
  word: '$`\'" \t|&;<>()!',
  operand: '$`\'" \t|&;<>(){}',
  quotes: '$`\\"',
  'here-document': '$`\\',
  'tabbed here-document': '$`\\',
};

/**
 * Adds a literal, dropping the backslashes that protect something. A protected dollar sign becomes a part that is
 * never expanded.
 */
export function addLiteral(text: string, place: LiteralPlace, first: boolean, word: ShellWord): void {
  const source = place === 'tabbed here-document' ? stripLeadingTabs(text, first) : text;
  const type = place === 'quotes' ? 'double' : 'bare';
  let literal = '';
  const addProtected = (value: string, partType: 'single' | 'bare' = 'single') => {
    if (literal !== '') word.parts.push({ type, value: literal });
    word.parts.push({ type: partType, value });
    literal = '';
  };
  let index = 0;
  for (let slash = source.indexOf('\\'); slash >= 0; slash = source.indexOf('\\', index)) {
    literal += source.slice(index, slash);
    const next = source.charAt(slash + 1);
    index = slash + 2;
    if (place === 'regex') addProtected(`\\${next}`, 'bare');
    else if (place === 'pattern') addProtected(next);
    else if (place === 'word' && isEscapeInWord(source, slash, first)) addProtected(next);
    else if (next === '' || !PROTECTED[place].includes(next)) literal += `\\${next}`;
    else if (next === '$' || place === 'operand') addProtected(next);
    else literal += next;
  }
  literal += source.slice(index);
  if (literal !== '') word.parts.push({ type, value: literal });
}

/** `tr -d \\r`, `cut -d\,` and `--include=\*.lua` protect a character; `src\*.lua` and `\\host\share` are paths. */
function isEscapeInWord(source: string, slash: number, first: boolean): boolean {
  const next = source.charAt(slash + 1);
  const opensWord = first && slash === 0;
  if (next === '*' || next === '?') return opensWord || /[=/]/.test(source.charAt(slash - 1));
  if (opensWord && /^\\\\[\w.-]{2,}\\\w/.test(source)) return false;
  return /[\\/,:=#~^%+[\]{}]/.test(next);
}

function stripLeadingTabs(text: string, first: boolean): string {
  const lines = text.replace(/\n\t+/g, '\n');
  return first ? lines.replace(/^\t+/, '') : lines;
}
