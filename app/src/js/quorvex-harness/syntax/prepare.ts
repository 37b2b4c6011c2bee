import { ShellError } from '../results.ts';

// A word ends at these characters, and the next one begins behind them.
const IN_WORD = '[^ \\t\\n\\r|&;<>()]';

// In `C:/game/"my file.lua"` the quotes are the shell's; in `C:\it's` the apostrophe belongs to the name.
const IN_PATH = `(?:(?!["\`]|(?<=[\\\\/])')${IN_WORD})`;

const TOKENS = [
  `\\\\['"\\\\()]`,
  `\\$'(?:[^'\\\\]|\\\\[^])*'?`,
  `'[^']*'?`,
  '(?<mark>["()])',
  `(?<!${IN_WORD})(?:#[^\\n]*|(?<path>[A-Za-z]:(?:/(?:\\\\[ ()&']|${IN_PATH})*|\\\\${IN_PATH}*)))`,
  '<<<',
  `<<(?<tabs>-?)[ \\t]*(?<delimiter>'[^'\\n]*'|"[^"\\n]*"|(?:(?!['"])${IN_WORD})+)`,
  '(?<lineEnd>\\n)',
].join('|');

/** What a path holds for the shell: expansions, a list in braces, and wildcards, which no name on Windows has. */
const EXPANDED = /(?<!\\)\$(?:\{[^}]*\}?|\w+|[@*#?]|$)|[*?]+|\{[^{}]*,[^{}]*\}/g;

/**
 * The parser holds the page until it is done, for 100 ms at most. An expansion, or a word outside quotes and
 * here-documents, costs it as much as 75 characters.
 */
const MAX_COST = 250_000;
const COST_OF_WORD = 75;
const WORD_ENDS = /[\s;|&<>()=]+|\\/g;
const EXPANSIONS = /[$`]/g;

function quotePath(source: string): string {
  // Who writes `C:/Users/Jane\ Doe` separates folders by slashes alone.
  const path = source[2] === '/' ? source.replace(/\\([ ()&'])/g, '$1') : source;
  const quote = (text: string) => text && `'${text.replaceAll("'", "'\\''")}'`;
  let quoted = '';
  let copied = 0;
  for (const { 0: expanded, index } of path.matchAll(EXPANDED)) {
    quoted += quote(path.slice(copied, index)) + expanded;
    copied = index + expanded.length;
  }
  return quoted + quote(path.slice(copied));
}

/**
 * Puts single quotes around Windows drive paths that stand outside quotes, so that their backslashes and special
 * characters reach the parser as text. Comments and the bodies of here-documents stay as they are.
 */
export function prepareCommand(text: string): string {
  const tokens = new RegExp(TOKENS, 'g');
  let prepared = '';
  let copied = 0;
  let cost = text.length;
  let counted = 0;
  const count = (source: string, costly: RegExp) => {
    cost += (source.match(costly)?.length ?? 0) * COST_OF_WORD;
    if (cost > MAX_COST) throw new ShellError('command line too long', 2);
  };
  count(text, EXPANSIONS);
  /** Parentheses that are open. A substitution in double quotes has quotes of its own, and ends in the outer ones. */
  const open: ('(' | '"$(')[] = [];
  let bodies: HereDocument[] = [];
  for (let token = tokens.exec(text); token; token = tokens.exec(text)) {
    const { mark, path, tabs = '', delimiter, lineEnd } = token.groups ?? {};
    count(text.slice(counted, token.index), WORD_ENDS);
    cost += COST_OF_WORD;
    if (mark === '(') open.push('(');
    else if (mark === '"' || (mark === ')' && open.pop() === '"$(')) {
      tokens.lastIndex = endOfQuotedText(text, tokens.lastIndex);
      if (text.startsWith('$(', tokens.lastIndex - 2)) open.push('"$(');
    } else if (path) {
      prepared += text.slice(copied, token.index) + quotePath(path);
      copied = tokens.lastIndex;
    } else if (delimiter) {
      bodies.push({ delimiter: delimiter.replace(/['"\\]/g, ''), stripTabs: tabs === '-' });
    } else if (lineEnd && bodies.length > 0) {
      tokens.lastIndex = bodies.reduce((start, body) => endOfBody(text, start, body), tokens.lastIndex);
      bodies = [];
    }
    counted = tokens.lastIndex;
  }
  count(text.slice(counted), WORD_ENDS);
  return prepared + text.slice(copied);
}

/** Index after the closing double quote, or after a `$(` that comes before it. */
function endOfQuotedText(text: string, start: number): number {
  for (let index = start; index < text.length; index++) {
    if (text[index] === '\\') index++;
    else if (text[index] === '"') return index + 1;
    else if (text.startsWith('$(', index)) return index + 2;
  }
  return text.length;
}

interface HereDocument {
  delimiter: string;
  stripTabs: boolean;
}

/** Index after the delimiter's line. Without such a line there is no body: `<<` was a shift, say. */
function endOfBody(text: string, start: number, { delimiter, stripTabs }: HereDocument): number {
  let lineStart = start;
  while (lineStart < text.length) {
    const lineFeed = text.indexOf('\n', lineStart);
    const lineEnd = lineFeed < 0 ? text.length : lineFeed;
    const line = text.slice(lineStart, lineEnd).replace(/\r$/, '');
    if ((stripTabs ? line.replace(/^\t+/, '') : line) === delimiter)
      return Math.min(lineEnd + 1, text.length);
    lineStart = lineEnd + 1;
  }
  return start;
}
