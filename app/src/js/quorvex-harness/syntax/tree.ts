/** The syntax tree that the interpreter runs. Operators are the texts that stand in the source. */

export interface ShellWord {
  /** Some part stands in quotes. */
  quoted: boolean;
  parts: WordPart[];
}

export type WordPart =
  | { type: 'bare' | 'single' | 'double'; value: string }
  | ParameterPart
  | { type: 'cmdsubst'; statements: ShellNode[]; quoted: boolean }
  | { type: 'arithm'; expr?: ArithNode }
  /** A construct that is refused when it is expanded; `value` names it. */
  | { type: 'unsupported'; value: string };

export interface ParameterPart {
  type: 'var';
  name: string;
  /** `${#name}` */
  length: boolean;
  /** Empty for a plain reference. */
  op: string;
  value?: ShellWord;
  /** The replacement of `${name/value/replacement}`, whose operator is `/` or `//`. */
  replacement?: ShellWord;
  /** `${name:offset:length}` */
  slice?: { offset?: ArithNode; length?: ArithNode };
  quoted: boolean;
}

export type ArithNode =
  | { type: 'word'; word: ShellWord }
  | { type: 'binary'; op: string; left?: ArithNode; right?: ArithNode }
  | { type: 'unary'; op: string; post: boolean; expr?: ArithNode }
  | { type: 'paren'; expr?: ArithNode };

export type TestNode =
  | { type: 'word'; word: ShellWord }
  | { type: 'binary'; op: string; left?: TestNode; right?: TestNode }
  | { type: 'unary'; op: string; expr?: TestNode }
  | { type: 'paren'; expr?: TestNode };

export interface ShellAssignment {
  name: string;
  append: boolean;
  /** A name without `=`, as in `declare x`. */
  naked: boolean;
  value: ShellWord;
}

export interface ShellRedirect {
  kind: string;
  fd: string;
  target: ShellWord;
  heredocWord?: ShellWord;
  heredoc?: string;
  expandHeredoc?: boolean;
}

export interface SimpleCommand {
  type: 'command';
  assignments: ShellAssignment[];
  args: ShellWord[];
  redirects: ShellRedirect[];
}

export interface ListItem {
  /** How the item hangs on the one before it; empty for the first. */
  op: '' | '&&' | '||';
  node: ShellNode;
}

export interface CaseItem {
  op: string;
  patterns: ShellWord[];
  statements: ShellNode[];
}

export type ShellNode =
  | SimpleCommand
  | { type: 'pipeline'; commands: ShellNode[]; pipeAll: boolean }
  | { type: 'list'; items: ListItem[] }
  | { type: 'block' | 'subshell'; statements: ShellNode[] }
  | { type: 'redirected'; node: ShellNode; redirects: ShellRedirect[] }
  | { type: 'if'; condition: ShellNode[]; thenStatements: ShellNode[]; elseStatements: ShellNode[] }
  | { type: 'for'; name: string; items: ShellWord[]; body: ShellNode[] }
  | { type: 'cfor'; init?: ArithNode; condition?: ArithNode; post?: ArithNode; body: ShellNode[] }
  | { type: 'while'; until: boolean; condition: ShellNode[]; body: ShellNode[] }
  | { type: 'case'; word: ShellWord; items: CaseItem[] }
  | { type: 'arithmcmd'; expr?: ArithNode }
  | { type: 'let'; exprs: ArithNode[] }
  | { type: 'testclause'; expr?: TestNode }
  | { type: 'decl'; variant: string; options: string[]; assignments: ShellAssignment[] }
  | { type: 'funcdecl'; name: string; body?: ShellNode }
  | { type: 'not' | 'background'; node: ShellNode }
  /** `inside` is what it would run. */
  | { type: 'unsupported'; shellType: string; inside?: ShellNode | ShellNode[] };

export type NodeOf<Type extends ShellNode['type']> = Extract<ShellNode, { type: Type }>;

export function rawWord(text: string): ShellWord {
  return { quoted: false, parts: [{ type: 'bare', value: text }] };
}

/** The literal text of a word; parameters and command substitutions contribute nothing. */
export function wordRaw(word: ShellWord): string {
  return word.parts.map((part) => ('value' in part && part.type !== 'var' ? part.value : '')).join('');
}
