/** Reads a regular expression of the ECMA-262 grammar that is known to compile. */

export type PatternNode =
  /** Source of something that matches one character: a literal, an escape or a set. */
  | { type: 'character'; source: string }
  | { type: 'assertion'; source: string }
  | { type: 'sequence' | 'choice'; items: PatternNode[] }
  | { type: 'look'; behind: boolean; negated: boolean; item: PatternNode }
  | { type: 'reference'; number: number }
  | { type: 'group'; number: number; item: PatternNode }
  | { type: 'repeat'; item: PatternNode; least: number; most: number; greedy: boolean; groups: GroupRange };

/** The groups inside a repetition, from the first up to, but not including, the last. */
interface GroupRange {
  from: number;
  to: number;
}

export interface ReadPattern {
  tree: PatternNode;
  /** The count includes the whole match as group 0. */
  groupCount: number;
  refersBack: boolean;
}

export function readPattern(source: string): ReadPattern {
  const reader = new PatternReader(source);
  const tree = reader.readChoice();
  return { tree, groupCount: reader.groupCount, refersBack: reader.refersBack };
}

class PatternReader {
  refersBack = false;
  /** The count includes the whole match as group 0. */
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
    while (this.index < this.source.length && !/[|)]/.test(this.source.charAt(this.index))) {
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
    const look = this.take(/\(\?<?[=!]/y);
    if (look) {
      const item = this.readChoice();
      this.take(/\)/y);
      return { type: 'look', behind: look.includes('<'), negated: look.endsWith('!'), item };
    }
    const reference = this.take(/\\[1-9]/y);
    if (reference) {
      this.refersBack = true;
      return { type: 'reference', number: Number(reference.slice(1)) };
    }
    const opening = this.take(/\((?:\?:|\?<(?![=!])[^>]*>)?(?!\?)/y);
    if (opening) {
      const number = opening === '(?:' ? 0 : this.groupCount++;
      const item = this.readChoice();
      this.take(/\)/y);
      return number === 0 ? item : { type: 'group', number, item };
    }
    const character = this.take(
      /\[(?:\\[\s\S]|[^\]\\])*\]|\\(?:x[\da-fA-F]{2}|u[\da-fA-F]{4}|u\{[\da-fA-F]+\}|c[A-Za-z]|[pP]\{[^}]*\}|[^kc])|[^(\\]/uy,
    );
    if (character === '')
      throw new SyntaxError(`unsupported near ${this.source.slice(this.index, this.index + 6)}`);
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
    case 'look':
    case 'reference':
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

/** The most characters that a match can have. */
export function widthOf(node: PatternNode): number {
  switch (node.type) {
    case 'character':
      return 1;
    case 'assertion':
    case 'look':
      return 0;
    case 'reference':
      return Number.POSITIVE_INFINITY;
    case 'sequence':
    case 'choice':
      return node.items.reduce((sum, item) => sum + widthOf(item), 0);
    case 'group':
      return widthOf(node.item);
    case 'repeat':
      return node.most * widthOf(node.item) || 0;
  }
}

/** How the work of a backtracking engine may grow with the length of the text. */
export interface PatternGrowth {
  /** The work can double with every character. */
  doubles: boolean;
  /** Work that doesn't double grows with this power of the length, times `ways`, times `steps`. */
  power: number;
  /** The ways through the alternatives and short repetitions. */
  ways: number;
  /** The steps on one way, long repetitions aside. A way can't take more steps than the text has characters. */
  steps: number;
  /** The pattern has alternatives. */
  chooses: boolean;
}

/** The engine compares plain characters several at once. */
const STEPS_PER_CHARACTER = 1 / 8;

/** The engine takes this many steps for a character of a set of all alphabets. */
const STEPS_PER_ALPHABETS = 10;

/**
 * With each set of all alphabets in a row the engine takes twice as long to compile the pattern. Those in looks count
 * less.
 */
const MAX_ALPHABETS = 4;
const ALPHABETS_IN_LOOK = 1 / 8;

export function growthOf(tree: PatternNode): PatternGrowth {
  const growth = { doubles: false, power: 1, chooses: false };
  const waysThrough = (node: PatternNode, repeated: boolean): number => {
    switch (node.type) {
      case 'character':
      case 'assertion':
        return 1;
      case 'reference':
        growth.power++;
        return 1;
      case 'choice':
        growth.chooses = true;
        growth.doubles ||= repeated;
        return node.items.reduce((ways, item) => ways + waysThrough(item, repeated), 0);
      case 'sequence':
        return node.items.reduce((ways, item) => ways * waysThrough(item, repeated), 1);
      case 'group':
      case 'look':
        return waysThrough(node.item, repeated);
      case 'repeat': {
        growth.doubles ||= repeated && node.least !== node.most;
        const isLong = node.most > 10;
        if (isLong) growth.power++;
        return waysThrough(node.item, repeated || node.most > 1) * (isLong ? 1 : node.most - node.least + 1);
      }
    }
  };
  let alphabets = 0;
  const stepsThrough = (node: PatternNode, inLook: boolean): number => {
    switch (node.type) {
      case 'character':
        if (!node.source.includes('\\p')) return STEPS_PER_CHARACTER;
        alphabets += inLook ? ALPHABETS_IN_LOOK : 1;
        return STEPS_PER_ALPHABETS;
      case 'assertion':
      case 'reference':
        return 0;
      case 'sequence':
        return node.items.reduce((steps, item) => steps + stepsThrough(item, inLook), 0);
      case 'choice':
        return node.items.reduce((steps, item) => Math.max(steps, stepsThrough(item, inLook)), 0);
      case 'group':
        return stepsThrough(node.item, inLook);
      case 'look':
        return stepsThrough(node.item, true);
      case 'repeat': {
        const steps = stepsThrough(node.item, inLook);
        return node.most > 1 && node.most <= 10 ? node.most * Math.max(1, steps) : steps;
      }
    }
  };
  const ways = waysThrough(tree, false);
  const steps = Math.max(1, stepsThrough(tree, false));
  growth.doubles ||= alphabets > MAX_ALPHABETS;
  return { ...growth, ways, steps };
}
