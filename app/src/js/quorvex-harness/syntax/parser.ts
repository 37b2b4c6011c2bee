/// <reference path="./mvdan-sh.d.ts" />
/**
 * Turns a command line into the harness's own syntax tree. Nothing else knows the parser behind it, which is no
 * longer developed.
 */

import { resolveEscapes } from '../escapes.ts';
import { ShellError } from '../results.ts';
import { expandBraces } from './braces.ts';
import { flagIn, type GoRecord, kindOf, listIn, numberIn, recordIn, textIn, unwrap } from './go-values.ts';
import { addLiteral, type LiteralPlace } from './literals.ts';
import { operatorOf } from './operators.ts';
import {
  type ArithNode,
  type CaseItem,
  type ListItem,
  rawWord,
  type ShellAssignment,
  type ShellNode,
  type ShellRedirect,
  type ShellWord,
  type SimpleCommand,
  type TestNode,
  type WordPart,
  wordRaw,
} from './tree.ts';

/**
 * Loading is asynchronous, parsing is not: once this object exists, each call returns its tree or
 * throws at once.
 */
export interface HarnessParser {
  /** Fails with exit code 2 when the text doesn't parse. */
  parseScript(text: string): ShellNode[];
}

/** Loads the parser, which holds the thread for some 0.3 s. */
export async function loadParser(): Promise<HarnessParser> {
  // The package turns off the limit of stack traces for the whole page while it loads.
  const { stackTraceLimit } = Error;
  // The limit is put back on failure too, and whatever went wrong while loading comes out as one
  // fixed message.
  try {
    const { syntax } = (await import('mvdan-sh')).default;
    const parser = syntax.NewParser(syntax.Variant(syntax.LangBash));
    return {
      parseScript: (text) => parseScript(text, (source) => parser.Parse(source, 'quorvex-harness.sh')),
    };
  } catch {
    throw new Error('Quorvex Harness shell parser failed to load');
  } finally {
    Error.stackTraceLimit = stackTraceLimit;
  }
}

function parseScript(text: string, parse: (source: string) => unknown): ShellNode[] {
  try {
    // Windows line ends are reduced first, or the carriage return would end up in the last word of
    // each line.
    return convertStatements(listIn(unwrap(parse(text.replaceAll('\r\n', '\n'))), 'Stmts'));
  } catch (error) {
    // Recursion that exhausts the stack throws a `RangeError`, and `convertArithmetic` throws one
    // on purpose, so both end in the same message.
    if (error instanceof RangeError) throw new ShellError('command line is nested too deeply', 2);
    throw new ShellError(messageOf(error), 2);
  }
}

/** The parser throws records of its own. */
function messageOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  if (typeof error === 'object' && error !== null) {
    // `Error` is a method here and has to be called on its own record; records that lack it may
    // carry a plain `Text`.
    if ('Error' in error && typeof error.Error === 'function') return String(error.Error());
    if ('Text' in error) return String(error.Text);
  }
  return String(error);
}

// ---- statements

function convertStatements(statements: GoRecord[]): ShellNode[] {
  // A statement with neither a command nor a redirect converts to nothing and leaves no gap in the
  // list.
  return statements.map(convertStatement).filter((node) => node !== undefined);
}

function convertStatement(statement: GoRecord | undefined): ShellNode | undefined {
  const redirects = listIn(statement, 'Redirs').map(convertRedirect);
  let node = convertCommand(recordIn(statement, 'Cmd'));
  // `> file` creates or empties the file.
  if (!node && redirects.length > 0) node = { type: 'command', assignments: [], args: [], redirects: [] };
  if (!node) return undefined;
  // The order of the wrappers matters: negation goes innermost, then redirects, then the
  // background. `! a > f &` becomes a background node around a redirected node around the `not`.
  // Only a simple command without negation takes the redirects into its own list.
  if (flagIn(statement, 'Negated')) node = { type: 'not', node };
  if (redirects.length > 0) {
    if (node.type === 'command') node.redirects.push(...redirects);
    else node = { type: 'redirected', node, redirects };
  }
  return flagIn(statement, 'Background') ? { type: 'background', node } : node;
}

function convertCommand(command: GoRecord | undefined): ShellNode | undefined {
  if (!command) return undefined;
  const kind = kindOf(command);
  // Both `a=(1 2)` and `a[0]=1` make the whole command unsupported. Declarations such as `export`
  // keep their assignments among the arguments, hence the other field.
  if (listIn(command, kind === 'DeclClause' ? 'Args' : 'Assigns').some(assignsArray)) {
    return { type: 'unsupported', shellType: 'ArrayExpr' };
  }
  switch (kind) {
    case 'CallExpr':
      return rewriteForWindows({
        type: 'command',
        assignments: convertAssignments(listIn(command, 'Assigns')),
        args: convertWords(listIn(command, 'Args')),
        redirects: [],
      });
    case 'BinaryCmd':
      return convertBinaryCommand(command);
    case 'Block':
    case 'Subshell':
      return {
        type: kind === 'Block' ? 'block' : 'subshell',
        statements: convertStatements(listIn(command, 'Stmts')),
      };
    case 'IfClause':
      return convertIf(command);
    case 'WhileClause':
      return {
        type: 'while',
        until: flagIn(command, 'Until'),
        condition: convertStatements(listIn(command, 'Cond')),
        body: convertStatements(listIn(command, 'Do')),
      };
    case 'ForClause':
      return convertFor(command);
    case 'CaseClause':
      return {
        type: 'case',
        word: convertWord(recordIn(command, 'Word')),
        items: listIn(command, 'Items').map(convertCaseItem),
      };
    case 'ArithmCmd':
      return { type: 'arithmcmd', expr: convertArithmetic(recordIn(command, 'X')) };
    case 'LetClause':
      // The arrow function is needed: passed directly to `map`, `convertArithmetic` would take the
      // index of the expression for its depth.
      return {
        type: 'let',
        exprs: listIn(command, 'Exprs')
          .map((expr) => convertArithmetic(expr))
          .filter((expr) => expr !== undefined),
      };
    case 'TestClause':
      return { type: 'testclause', expr: convertTest(recordIn(command, 'X')) };
    // Options and assignments share one list. Entries without a name are options, such as `-x` in
    // `declare -x A=1`, and `convertAssignments` drops just those, so each entry lands on one
    // side.
    case 'DeclClause':
      return {
        type: 'decl',
        variant: textIn(recordIn(command, 'Variant'), 'Value'),
        options: listIn(command, 'Args')
          .filter((argument) => !recordIn(argument, 'Name'))
          .map((argument) => wordRaw(convertWord(recordIn(argument, 'Value')))),
        assignments: convertAssignments(listIn(command, 'Args')),
      };
    case 'FuncDecl':
      return {
        type: 'funcdecl',
        name: textIn(recordIn(command, 'Name'), 'Value'),
        body: convertStatement(recordIn(command, 'Body')),
      };
    // A kind that wraps a statement keeps it in `inside`, converted like any other; for the rest
    // that field is undefined.
    default:
      return { type: 'unsupported', shellType: kind, inside: convertStatement(recordIn(command, 'Stmt')) };
  }
}

/** `type file` and `cmd /c type file` read files, as they do at a Windows prompt. */
function rewriteForWindows(command: SimpleCommand): SimpleCommand {
  // Missing words leave these names undefined, so the comparisons below simply fail. The length
  // checks ask for at least one word after `type`: `cmd /c type a.txt` has four words and becomes
  // `cat a.txt`, while a lone `type` stays as it is.
  const [name, flag, verb] = command.args.slice(0, 3).map((word) => wordRaw(word).toLowerCase());
  const { length } = command.args;
  if (name === 'type' && length > 1) command.args.splice(0, 1, rawWord('cat'));
  else if ((name === 'cmd' || name === 'cmd.exe') && flag === '/c' && verb === 'type' && length > 3) {
    command.args.splice(0, 3, rawWord('cat'));
  }
  return command;
}

function convertBinaryCommand(command: GoRecord): ShellNode | undefined {
  // A chain hangs to the left, one command inside the other; taken link by link, it can be as long as it likes.
  const links = [command];
  let left = recordIn(command, 'X');
  for (let inner = recordIn(left, 'Cmd'); inner && isPlainLink(left, inner); inner = recordIn(left, 'Cmd')) {
    links.push(inner);
    left = recordIn(inner, 'X');
  }
  // The innermost link was pushed last and has to be connected first. For `a | b && c` the links
  // are `&&` and `|`: `a` is joined with `b` into a pipeline, which then becomes the left side of
  // `&&`.
  return links.reduceRight<ShellNode | undefined>(
    (chain, link) => connect(chain, link, convertStatement(recordIn(link, 'Y'))),
    convertStatement(left),
  );
}

/**
 * Negation and background belong to the statement around the command, and unrolling the link would
 * lose them. In `! a | b && c` the walk stops at the negated pipeline, and `convertStatement`
 * converts it with its flag.
 */
function isPlainLink(statement: GoRecord | undefined, command: GoRecord): boolean {
  return kindOf(command) === 'BinaryCmd' && !flagIn(statement, 'Negated') && !flagIn(statement, 'Background');
}

function connect(
  left: ShellNode | undefined,
  link: GoRecord,
  right: ShellNode | undefined,
): ShellNode | undefined {
  // When one side converted to nothing, the other stands alone and the operator disappears.
  if (!left || !right) return left ?? right;
  const op = operatorOf(link);
  // Stages merge only when both sides pipe the same streams, so `a | b | c` is one pipeline of
  // three commands, but `a | b |& c` keeps `a | b` as a nested first stage.
  if (op === '|' || op === '|&') {
    const pipeAll = op === '|&';
    const stages = (node: ShellNode) =>
      node.type === 'pipeline' && node.pipeAll === pipeAll ? node.commands : [node];
    // A long chain grows in place.
    const commands = stages(left);
    // This changes the array of the left node, which is fine because that node was just built and
    // is replaced by the one returned here.
    commands.push(...stages(right));
    return { type: 'pipeline', commands, pipeAll };
  }
  if (op === '&&' || op === '||') {
    const itemsOf = (node: ShellNode): ListItem[] => (node.type === 'list' ? node.items : [{ op: '', node }]);
    // `&&` and `||` rank equally and form one flat list: `a && b || c` gives the operators empty,
    // `&&`, `||`. The first item on the right has an empty operator, so it is rebuilt with the one
    // of this link.
    const [first, ...others] = itemsOf(right);
    const items = itemsOf(left);
    if (first) items.push({ op, node: first.node }, ...others);
    return { type: 'list', items };
  }
  return { type: 'unsupported', shellType: `BinaryCmd(${numberIn(link, 'Op')})` };
}

function convertIf(clause: GoRecord): ShellNode {
  const condition = listIn(clause, 'Cond');
  const thenStatements = convertStatements(listIn(clause, 'Then'));
  // An `else` arrives as a clause without a condition.
  if (condition.length === 0) return { type: 'block', statements: thenStatements };
  // An `elif` becomes a single nested `if` in `elseStatements`, and a final `else` a single block,
  // so the depth of the tree grows with each branch.
  const otherwise = recordIn(clause, 'Else');
  return {
    type: 'if',
    condition: convertStatements(condition),
    thenStatements,
    elseStatements: otherwise ? [convertIf(otherwise)] : [],
  };
}

/**
 * This is the word `"$@"`. All loops without a list share this one object, so nothing may change
 * it or its parts.
 */
const ALL_ARGUMENTS: ShellWord = {
  quoted: true,
  parts: [{ type: 'var', name: '@', length: false, op: '', quoted: true }],
};

/** `for name in; do` runs no round, `for name; do` one for each argument. */
function hasWordList(loop: GoRecord | undefined): boolean {
  // The word `in` follows `for` and so can't stand at offset 0; a zero means that it wasn't
  // written.
  return numberIn(recordIn(loop, 'InPos'), 'offs') > 0;
}

function convertFor(clause: GoRecord): ShellNode {
  const loop = recordIn(clause, 'Loop');
  const body = convertStatements(listIn(clause, 'Do'));
  if (flagIn(clause, 'Select')) return { type: 'unsupported', shellType: 'select', inside: body };
  switch (kindOf(loop)) {
    case 'WordIter':
      return {
        type: 'for',
        name: textIn(recordIn(loop, 'Name'), 'Value'),
        items: hasWordList(loop) ? convertWords(listIn(loop, 'Items')) : [ALL_ARGUMENTS],
        body,
      };
    case 'CStyleLoop':
      // Each of the three expressions may be left out, as in `for ((;;))`, and is undefined then.
      return {
        type: 'cfor',
        init: convertArithmetic(recordIn(loop, 'Init')),
        condition: convertArithmetic(recordIn(loop, 'Cond')),
        post: convertArithmetic(recordIn(loop, 'Post')),
        body,
      };
    default:
      return { type: 'unsupported', shellType: `ForClause(${kindOf(loop) || 'unknown'})` };
  }
}

function convertCaseItem(item: GoRecord): CaseItem {
  return {
    op: operatorOf(item),
    patterns: listIn(item, 'Patterns').map((word) => convertWord(word, 'pattern')),
    statements: convertStatements(listIn(item, 'Stmts')),
  };
}

function assignsArray(assignment: GoRecord): boolean {
  return Boolean(recordIn(assignment, 'Array') ?? recordIn(assignment, 'Index'));
}

/**
 * A missing value becomes a word without parts, so `export A` and `export A=` differ only in
 * `naked`.
 */
function convertAssignments(assignments: GoRecord[]): ShellAssignment[] {
  return assignments
    .map((assignment) => ({
      name: textIn(recordIn(assignment, 'Name'), 'Value'),
      append: flagIn(assignment, 'Append'),
      naked: flagIn(assignment, 'Naked'),
      value: convertWord(recordIn(assignment, 'Value')),
    }))
    .filter(({ name }) => name !== '');
}

function convertRedirect(redirect: GoRecord): ShellRedirect {
  const fd = textIn(recordIn(redirect, 'N'), 'Value');
  const target = convertWord(recordIn(redirect, 'Word'));
  const op = operatorOf(redirect);
  switch (op) {
    // Only descriptor 2 shows in the kind, as `2>` or `2>>`; any other number has to be read from
    // `fd`.
    case '>':
    case '>>':
      return { kind: fd === '2' ? `2${op}` : op, fd, target };
    case '>|':
      return { kind: fd === '2' ? '2>' : '>', fd, target };
    // A `&` goes in front of the target, which tells a descriptor from a file: `2>&1` becomes kind
    // `2>` with the target `&1`.
    case '>&': {
      const parts = [...rawWord('&').parts, ...target.parts];
      return { kind: fd === '2' ? '2>' : '>', fd, target: { ...target, parts } };
    }
    case '<<':
    case '<<-':
      return {
        kind: '<<',
        fd,
        target,
        ...convertHereDocument(recordIn(redirect, 'Hdoc'), target, op === '<<-'),
      };
    case '<':
    case '<<<':
    case '&>':
    case '&>>':
      return { kind: op, fd, target };
    default:
      return { kind: `redirect(${numberIn(redirect, 'Op')})`, fd, target };
  }
}

/**
 * The body is kept in two forms: a word with its expansions, and the joined text of its literal
 * parts, to which an expansion adds nothing. `expandHeredoc` is false for `<<'EOF'` and also for
 * `<<\EOF`, whose backslash survives in the delimiter because it protects no special character.
 */
function convertHereDocument(body: GoRecord | undefined, delimiter: ShellWord, stripTabs: boolean) {
  const heredocWord = convertWord(body, stripTabs ? 'tabbed here-document' : 'here-document');
  const raw = listIn(body, 'Parts')
    .map((part) => textIn(part, 'Value'))
    .join('');
  return {
    heredocWord,
    heredoc: stripTabs ? raw.replace(/^\t+/gm, '') : raw,
    expandHeredoc: !delimiter.quoted && !wordRaw(delimiter).includes('\\'),
  };
}

// ---- words

function convertWords(words: GoRecord[]): ShellWord[] {
  // Braces expand only in command arguments and `for` lists. Assignments, redirect targets and
  // patterns go through `convertWord` directly, so `A={1,2}` keeps its braces.
  return words.flatMap((word) => expandBraces(convertWord(word)));
}

function convertWord(word: GoRecord | undefined, place: LiteralPlace = 'word'): ShellWord {
  const parts = listIn(word, 'Parts');
  const converted: ShellWord = { quoted: false, parts: [] };
  parts.forEach((part, index) => {
    const kind = kindOf(part);
    // Set even for empty quotes, since it is what keeps `""` as an argument when the word has no
    // text.
    if (kind === 'SglQuoted' || kind === 'DblQuoted') converted.quoted = true;
    if (kind !== 'Lit') converted.parts.push(...convertPart(part, kind, place));
    else addLiteral(textIn(part, 'Value'), place, index === 0, converted);
  });
  return converted;
}

function convertPart(part: GoRecord, kind: string, place: LiteralPlace): WordPart[] {
  // Both kinds of here-document count as quoted, like the inside of double quotes.
  const quoted = place === 'quotes' || place.endsWith('here-document');
  switch (kind) {
    case 'SglQuoted': {
      const value = textIn(part, 'Value');
      if (flagIn(part, 'Dollar')) return [{ type: 'single', value: resolveEscapes(value, 'format') }];
      // Inside quotes this point is reached through the word of an expansion, where single quotes
      // don't quote.
      return quoted ? convertPlainQuotes(value) : [{ type: 'single', value }];
    }
    case 'DblQuoted': {
      const { parts } = convertWord(part, 'quotes');
      // Empty quotes still yield a part, so that the word isn't left without any.
      return parts.length > 0 ? parts : [{ type: 'double', value: '' }];
    }
    case 'ParamExp':
      return [convertParameter(part, quoted)];
    case 'CmdSubst':
      return [{ type: 'cmdsubst', statements: convertSubstitution(listIn(part, 'Stmts')), quoted }];
    case 'ArithmExp':
      return [{ type: 'arithm', expr: convertArithmetic(recordIn(part, 'X')) }];
    case 'ProcSubst':
    case 'ExtGlob':
    case 'BraceExp':
      return [{ type: 'unsupported', value: kind }];
    default:
      return [{ type: quoted ? 'double' : 'bare', value: textIn(part, 'Value') }];
  }
}

/** In `"${name:-'text'}"` the single quotes are text like any other, and what is between them is expanded. */
function convertPlainQuotes(value: string): WordPart[] {
  // The parser hands over this text unparsed. `$name` and `${name}` may stay in it, but a
  // backtick, `$(cmd)`, `$1` or `${a:-b}` would need parsing and makes the part unsupported.
  if (/`|\$(?:[(\d@*#?!$-]|\{(?!\w+\}))/.test(value)) {
    return [{ type: 'unsupported', value: `an expansion in single quotes in a default ('${value}')` }];
  }
  const word: ShellWord = { quoted: true, parts: [] };
  addLiteral(`'${value}'`, 'quotes', false, word);
  return word.parts;
}

/** `$(< file)` is the text of the file. */
function convertSubstitution(statements: GoRecord[]): ShellNode[] {
  const [first] = statements;
  // Only a single statement without a command and with `<` as its first redirect qualifies.
  // Converted the usual way it would be a command without arguments, so `cat` is put in to print
  // the file.
  if (statements.length !== 1 || recordIn(first, 'Cmd')) return convertStatements(statements);
  const redirects = listIn(first, 'Redirs').map(convertRedirect);
  if (redirects[0]?.kind !== '<') return convertStatements(statements);
  return [{ type: 'command', assignments: [], args: [rawWord('cat')], redirects }];
}

function convertParameter(part: GoRecord, quoted: boolean): WordPart {
  const name = textIn(recordIn(part, 'Param'), 'Value');
  if (recordIn(part, 'Index')) return { type: 'unsupported', value: `\${${name}[...]}` };
  if (flagIn(part, 'Excl')) return { type: 'unsupported', value: `\${!${name}}` };
  // The base of all supported forms; `$name` and `${#name}` return it unchanged, with an empty
  // operator.
  const plain = { type: 'var', name, length: flagIn(part, 'Length'), op: '', quoted } as const;
  const slice = recordIn(part, 'Slice');
  if (slice) {
    // `${a:1:2}` has offset 1 and length 2; in `${a:1}` the length is undefined.
    const [offset, length] = ['Offset', 'Length'].map((field) => convertArithmetic(recordIn(slice, field)));
    return { ...plain, op: ':', slice: { offset, length } };
  }
  const replace = recordIn(part, 'Repl');
  if (replace) {
    // In `${a/x}` the replacement is missing and becomes a word without parts.
    const [value, replacement] = ['Orig', 'With'].map((field) =>
      convertWord(recordIn(replace, field), 'pattern'),
    );
    return { ...plain, op: flagIn(replace, 'All') ? '//' : '/', value, replacement };
  }
  const expansion = recordIn(part, 'Exp');
  if (!expansion) return plain;
  const op = operatorOf(expansion);
  // The place decides which backslashes vanish: `${f%\*}` cuts a literal star, and an unquoted
  // default may hold `\}`, while a default inside double quotes follows the rules of those quotes.
  const place = /^[#%]/.test(op) ? 'pattern' : quoted ? 'quotes' : 'operand';
  return { ...plain, op, value: convertWord(recordIn(expansion, 'Word'), place) };
}

// ---- arithmetic and tests

/** An evaluation goes as deep as its tree, and with more levels it might not fit on the page's stack. */
const MAX_ARITHMETIC_DEPTH = 500;

function convertArithmetic(node: GoRecord | undefined, depth = 0): ArithNode | undefined {
  if (!node) return undefined;
  // Depth counts levels, not length, but `1+1+1` nests one level for each operator, so a long flat
  // sum reaches the limit too.
  if (depth > MAX_ARITHMETIC_DEPTH) throw new RangeError('arithmetic expression is too deep');
  switch (kindOf(node)) {
    case 'Word':
      return { type: 'word', word: convertWord(node) };
    case 'BinaryArithm':
      return {
        type: 'binary',
        op: operatorOf(node),
        left: convertArithmetic(recordIn(node, 'X'), depth + 1),
        right: convertArithmetic(recordIn(node, 'Y'), depth + 1),
      };
    case 'UnaryArithm':
      return {
        type: 'unary',
        op: operatorOf(node),
        post: flagIn(node, 'Post'),
        expr: convertArithmetic(recordIn(node, 'X'), depth + 1),
      };
    case 'ParenArithm':
      return { type: 'paren', expr: convertArithmetic(recordIn(node, 'X'), depth + 1) };
    default:
      return undefined;
  }
}

/**
 * Flattening and grouping run again for each pair of parentheses, because a parenthesised test is
 * a single term to the expression around it.
 */
function convertTest(node: GoRecord | undefined): TestNode | undefined {
  return node && groupTests(flattenTests(node));
}

interface TestTerm {
  /** The operator before the term; empty for the first. */
  op: string;
  node: TestNode;
}

/**
 * The parser nests `a && b || c` to the right and takes `! a && b` for the negation of all that follows. Here both
 * come apart into terms, so that `!` binds closest, then `&&`, then `||`.
 */
function flattenTests(node: GoRecord): TestTerm[] {
  const op = kindOf(node) === 'BinaryTest' || kindOf(node) === 'UnaryTest' ? operatorOf(node) : '';
  const left = recordIn(node, 'X');
  const right = recordIn(node, 'Y');
  if (op === '!' && left) {
    // The parser reads `! a && b` as the negation of `a && b`. Only the first term takes the `!`,
    // which leaves `!a` followed by `&& b`.
    const [first, ...others] = flattenTests(left);
    return first ? [{ op: '', node: { type: 'unary', op, expr: first.node } }, ...others] : [];
  }
  if ((op === '&&' || op === '||') && left && right) {
    // `a && b || c` arrives as `a && (b || c)`. The right side flattens to `b`, `|| c`; its first
    // term then takes this operator, giving `a`, `&& b`, `|| c`.
    const [first, ...others] = flattenTests(right);
    return [...flattenTests(left), ...(first ? [{ ...first, op }] : []), ...others];
  }
  return [{ op: '', node: convertTestTerm(node) }];
}

function groupTests(terms: TestTerm[]): TestNode | undefined {
  // `both` collects the current run of `&&`, and `either` the finished runs joined by `||`. For `a
  // || b && c`, `a` moves to `either` at the `||`, `both` grows to `b && c`, and the last line
  // joins the two.
  let either: TestNode | undefined;
  let both: TestNode | undefined;
  for (const { op, node } of terms) {
    if (op === '||') {
      either = either ? { type: 'binary', op, left: either, right: both } : both;
      both = node;
    } else both = both ? { type: 'binary', op, left: both, right: node } : node;
  }
  return either ? { type: 'binary', op: '||', left: either, right: both } : both;
}

function convertTestTerm(node: GoRecord): TestNode {
  switch (kindOf(node)) {
    case 'Word':
      return { type: 'word', word: convertWord(node) };
    case 'ParenTest':
      return { type: 'paren', expr: convertTest(recordIn(node, 'X')) };
    case 'UnaryTest':
      return { type: 'unary', op: operatorOf(node), expr: convertTest(recordIn(node, 'X')) };
    case 'BinaryTest': {
      const op = operatorOf(node);
      return {
        type: 'binary',
        op,
        left: convertTest(recordIn(node, 'X')),
        right: convertTestOperand(recordIn(node, 'Y'), op),
      };
    }
    default:
      return { type: 'word', word: rawWord(textIn(node, 'Value')) };
  }
}

function convertTestOperand(node: GoRecord | undefined, op: string): TestNode | undefined {
  // The operator decides how the right side is read: as a glob after `=`, `==` and `!=`, as an
  // expression that keeps its backslashes after `=~`, and as a plain word after others such as
  // `-eq`.
  if (kindOf(node) !== 'Word') return convertTest(node);
  const patterns = op === '=' || op === '==' || op === '!=';
  return { type: 'word', word: convertWord(node, op === '=~' ? 'regex' : patterns ? 'pattern' : 'word') };
}
