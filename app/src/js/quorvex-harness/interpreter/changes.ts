import { namesChange } from '../commands/missing.ts';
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

function changesFiles(node: Redirected): boolean {
  if (node.redirects.some(writesFile)) return true;
  if (node.type !== 'command' || !node.args[0]) return false;
  const [name, options] = node.args;
  // `$RM f`, and `sed $IN_PLACE s/a/b/ f`
  const isHidden = isComputed(name) || (wordRaw(name) === 'sed' && isComputed(options));
  return isHidden || namesChange(node.args.map(wordRaw));
}

function isComputed(word: ShellWord | undefined): boolean {
  const first = word?.parts[0];
  return !word?.quoted && first !== undefined && first.type !== 'bare';
}

function writesFile({ kind, target }: ShellRedirect): boolean {
  return kind.includes('>') && !/^(?:&[\d-]|\/dev\/|nul$)/i.test(wordRaw(target));
}
