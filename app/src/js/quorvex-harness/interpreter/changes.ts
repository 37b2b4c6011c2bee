import { isFileTool, plainName } from '../commands/missing.ts';
import { type NodeOf, type ShellNode, type ShellRedirect, type ShellWord, wordRaw } from '../syntax/tree.ts';

type Redirected = NodeOf<'command' | 'redirected'>;

/**
 * The statements of a script that change files, as far as their words tell. One too many costs a reader some
 * convenience; a change that is missing here is refused when it comes.
 */
export function findChanges(statements: readonly ShellNode[]): ShellNode[] {
  const changes: ShellNode[] = [];
  const left: unknown[] = [...statements];
  while (left.length > 0) {
    const part = left.pop();
    if (typeof part !== 'object' || part === null) continue;
    if (isRedirected(part) && changesFiles(part)) changes.push(part);
    for (const inside of Object.values(part)) left.push(inside);
  }
  return changes;
}

function isRedirected(part: object): part is Redirected {
  return 'redirects' in part;
}

/** They change files themselves, or run a text that may. */
const CHANGERS = new Set('rm mv cp mkdir touch tee eval trap -delete'.split(' '));

const CHANGING_OPTIONS: Readonly<Record<string, RegExp>> = { sed: /^-\w*i|^--i/, sort: /^-\w*o|^--o/ };

function changesFiles(node: Redirected): boolean {
  if (node.redirects.some(writesFile)) return true;
  if (node.type !== 'command') return false;
  const [name, ...others] = node.args;
  if (!name) return false;
  // Any word may be the command of an `xargs` or `find -exec`.
  const words = node.args.map((word) => plainName(wordRaw(word)));
  if (isComputed(name) || isFileTool(words[0] ?? '') || words.some((word) => CHANGERS.has(word))) return true;
  return words.some((word) => {
    const options = Object.hasOwn(CHANGING_OPTIONS, word) ? CHANGING_OPTIONS[word] : undefined;
    return options && others.some((other) => options.test(wordRaw(other)) || isComputed(other));
  });
}

function isComputed({ quoted, parts: [first] }: ShellWord): boolean {
  return !quoted && first !== undefined && first.type !== 'bare';
}

function writesFile({ kind, target }: ShellRedirect): boolean {
  return kind.includes('>') && !/^(?:&[\d-]|\/dev\/|nul$)/i.test(wordRaw(target));
}
