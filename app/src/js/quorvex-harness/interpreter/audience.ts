/** What the words of a statement tell about who goes by an answer. */

import { type ShellNode, wordRaw } from '../syntax/tree.ts';
import { findChanges } from './changes.ts';

/** Function bodies by name: `head` may be anything once it has been defined. */
type Functions = ReadonlyMap<string, unknown>;

/** Commands that succeed whatever they are fed, so `git status | head && …` decides nothing by them. */
const VIEWERS = new Set('cat head tail sort uniq wc nl cut tr sed awk'.split(' '));

export function isViewer(node: ShellNode | undefined): boolean {
  return VIEWERS.has(nameOf(node));
}

/** The words of an `echo` reach nobody but a reader, unless its output goes elsewhere. */
export function isEcho(node: ShellNode): boolean {
  return nameOf(node) === 'echo';
}

/** `set -- *; echo $#` goes by the number of its words, and so may a function. */
export function countsWords(functions: Functions, node: ShellNode): boolean {
  const name = nameOf(node);
  return name === 'set' || functions.has(name);
}

/** Whatever `stat f || true` answers, the script goes on in the same way. */
export function onlyTell(functions: Functions, nodes: readonly ShellNode[]): boolean {
  return nodes.every((node) => {
    if (node.type === 'block') return onlyTell(functions, node.statements);
    const name = nameOf(node);
    const tells = VIEWERS.has(name) || /^(?:echo|pwd|true|:)$/.test(name);
    return tells && !functions.has(name) && changesNothing(node);
  });
}

/** The answers for nodes that were asked about: every command of a chain asks about all that follow it. */
const unchanging = new WeakMap<ShellNode, boolean>();

function changesNothing(node: ShellNode): boolean {
  const known = unchanging.get(node) ?? findChanges([node]).length === 0;
  unchanging.set(node, known);
  return known;
}

/** Whoever reads `rg x | head` reads what rg says, or a part of it. */
export function showsExcerpt(functions: Functions, stage: ShellNode): boolean {
  const name = nameOf(stage);
  if (stage.type !== 'command' || (name !== 'head' && name !== 'tail')) return false;
  return !functions.has(name) && stage.redirects.every(({ kind }) => kind.startsWith('2'));
}

function nameOf(node: ShellNode | undefined): string {
  return node?.type === 'command' && node.args[0] ? wordRaw(node.args[0]) : '';
}
