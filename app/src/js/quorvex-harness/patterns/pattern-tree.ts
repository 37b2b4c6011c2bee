/**
 * Reads a regular expression of the ECMA-262 grammar that is known to compile. What the tree can't express (looking
 * around, references back to a group) gives no tree at all.
 */

export type PatternNode =
  /** Source of something that matches one character: a literal, an escape or a set. */
  | { type: 'character'; source: string }
  | { type: 'assertion'; source: string }
  | { type: 'sequence' | 'choice'; items: PatternNode[] }
  | { type: 'group'; number: number; item: PatternNode }
  | { type: 'repeat'; item: PatternNode; least: number; most: number; greedy: boolean; groups: GroupRange };

/** The groups inside a repetition, from the first up to, but not including, the last. */
interface GroupRange {
  from: number;
  to: number;
}

export interface ReadPattern {
  tree: PatternNode;
  /** With the whole match as group 0. */
  groupCount: number;
}

export function readPattern(source: string): ReadPattern | undefined {
  const reader = new PatternReader(source);
  const tree = reader.readChoice();
  return reader.understood ? { tree, groupCount: reader.groupCount } : undefined;
}

class PatternReader {
  understood = true;
  /** With the whole match as group 0. */
  groupCount = 1;
  private index = 0;

  constructor(private readonly source: string) {}

  readChoice(): PatternNode {
    const items = [this.readSequence()];
    while (this.take(/\|/y)) items.push(this.readSequence());
    return items.length === 1 && items[0] ? items[0] : { type: 'choice', items };
  }

  private readSequence(): PatternNode {
    const items: PatternNode[] = [];
    while (
      this.understood &&
      this.index < this.source.length &&
      !/[|)]/.test(this.source.charAt(this.index))
    ) {
      items.push(this.readTerm());
    }
    return { type: 'sequence', items };
  }

  private readTerm(): PatternNode {
    const from = this.groupCount;
    const item = this.readAtom();
    const quantifier = this.take(/[*+?]|\{\d+(?:,\d*)?\}/y);
    if (!quantifier) return item;
    const greedy = !this.take(/\?/y);
    const [least, most] = readBounds(quantifier);
    return { type: 'repeat', item, least, most, greedy, groups: { from, to: this.groupCount } };
  }

  private readAtom(): PatternNode {
    const assertion = this.take(/[\^$]|\\[bB]/y);
    if (assertion) return { type: 'assertion', source: assertion };
    const opening = this.take(/\((?:\?:|\?<(?![=!])[^>]*>)?(?!\?)/y);
    if (opening) {
      const number = opening === '(?:' ? 0 : this.groupCount++;
      const item = this.readChoice();
      this.take(/\)/y);
      return number === 0 ? item : { type: 'group', number, item };
    }
    const character = this.take(
      /\[(?:\\[\s\S]|[^\]\\])*\]|\\(?:x[\da-fA-F]{2}|u[\da-fA-F]{4}|u\{[\da-fA-F]+\}|c[A-Za-z]|[pP]\{[^}]*\}|[^1-9kcxu])|[^(\\]/uy,
    );
    if (character === '') this.understood = false;
    return { type: 'character', source: character };
  }

  /** The text that a sticky expression finds here, or the empty text. */
  private take(expression: RegExp): string {
    expression.lastIndex = this.index;
    const text = expression.exec(this.source)?.[0] ?? '';
    this.index += text.length;
    return text;
  }
}

function readBounds(quantifier: string): [least: number, most: number] {
  if (quantifier === '*') return [0, Number.POSITIVE_INFINITY];
  if (quantifier === '+') return [1, Number.POSITIVE_INFINITY];
  if (quantifier === '?') return [0, 1];
  const [least = '', most] = quantifier.slice(1, -1).split(',');
  return [
    Number(least),
    most === undefined ? Number(least) : most === '' ? Number.POSITIVE_INFINITY : Number(most),
  ];
}

export function canBeEmpty(node: PatternNode): boolean {
  switch (node.type) {
    case 'character':
      return false;
    case 'assertion':
      return true;
    case 'sequence':
      return node.items.every(canBeEmpty);
    case 'choice':
      return node.items.some(canBeEmpty);
    case 'group':
      return canBeEmpty(node.item);
    case 'repeat':
      return node.least === 0 || canBeEmpty(node.item);
  }
}

/** How the work of a backtracking engine may grow with the length of the text. */
export interface PatternGrowth {
  /** It can double with every character. */
  doubles: boolean;
  /** Otherwise it grows with this power of the length. */
  power: number;
}

export function growthOf(tree: PatternNode): PatternGrowth {
  const growth: PatternGrowth = { doubles: false, power: 1 };
  const visit = (node: PatternNode, repeated: boolean): void => {
    switch (node.type) {
      case 'choice':
        growth.doubles ||= repeated;
        for (const item of node.items) visit(item, repeated);
        return;
      case 'sequence':
        for (const item of node.items) visit(item, repeated);
        return;
      case 'group':
        visit(node.item, repeated);
        return;
      case 'repeat':
        growth.doubles ||= repeated && node.least !== node.most;
        if (node.most - node.least > 10) growth.power++;
        visit(node.item, repeated || node.most > 1);
    }
  };
  visit(tree, false);
  return growth;
}
