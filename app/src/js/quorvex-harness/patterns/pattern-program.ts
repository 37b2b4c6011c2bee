import { ShellError } from '../results.ts';
import { canBeEmpty, type PatternNode, type ReadPattern, widthOf } from './pattern-tree.ts';

type CharacterTest = (code: number) => boolean;

/** A place where the ways part. */
export interface Fork {
  id: number;
  /** The slot that holds the start of the innermost round around it that may match nothing; -1 without one. */
  round: number;
}

/** What to look for follows it, up to a `match`; the way goes on at `next`. */
export interface Look {
  op: 'look';
  behind: boolean;
  negated: boolean;
  width: number;
  next: number;
}

export type Instruction =
  | { op: 'character'; test: CharacterTest }
  /** Takes as many characters as there are, and then fewer, as if a split stood before each of them. */
  | ({ op: 'run'; test: CharacterTest } & Fork)
  | { op: 'assertion'; source: string }
  /** Tries `first`, then `second`. Every split is tried once at each index. */
  | ({ op: 'split'; first: number; second: number } & Fork)
  | Look
  | { op: 'reference'; group: number }
  | { op: 'jump'; to: number }
  | { op: 'save'; slot: number }
  /** Groups forget what the round before captured. */
  | { op: 'forget'; from: number; to: number }
  /** Ends a way on which an optional round of a repetition matched nothing. */
  | { op: 'progress'; slot: number }
  | { op: 'match' };

const MAX_INSTRUCTIONS = 20_000;

/** A pattern as a list of simple steps. */
export class PatternProgram {
  readonly instructions: Instruction[] = [];
  splitCount = 0;
  /** Two slots for each group, then one for the start of each optional round. */
  slotCount: number;
  /** Whether a match can begin with a character; `undefined` when it may consist of none at all. */
  readonly canBegin: CharacterTest | undefined;
  private round = -1;
  private readonly tests = new Map<string, CharacterTest>();

  constructor(
    { tree, groupCount }: ReadPattern,
    private readonly flags: string,
  ) {
    this.slotCount = 2 * groupCount;
    this.add({ type: 'group', number: 0, item: tree });
    this.instructions.push({ op: 'match' });
    const tests = this.firstTests();
    if (tests) this.canBegin = remembering((code) => tests.some((test) => test(code)));
  }

  private add(node: PatternNode): void {
    const { instructions } = this;
    // Repetitions inside each other multiply.
    if (instructions.length > MAX_INSTRUCTIONS) throw new ShellError('regular expression too large', 2);
    switch (node.type) {
      case 'character':
        instructions.push({ op: 'character', test: this.testOf(node.source) });
        return;
      case 'assertion':
        instructions.push({ op: 'assertion', source: node.source });
        return;
      case 'reference':
        instructions.push({ op: 'reference', group: node.number });
        return;
      case 'look': {
        const { behind, negated, item } = node;
        const look: Look = { op: 'look', behind, negated, width: widthOf(item), next: 0 };
        instructions.push(look);
        this.add(item);
        look.next = instructions.push({ op: 'match' });
        return;
      }
      case 'sequence':
        for (const item of node.items) this.add(item);
        return;
      case 'choice':
        this.addChoice(node.items);
        return;
      case 'group':
        instructions.push({ op: 'save', slot: 2 * node.number });
        this.add(node.item);
        instructions.push({ op: 'save', slot: 2 * node.number + 1 });
        return;
      case 'repeat':
        this.addRepeat(node);
    }
  }

  /** What can be the first character, or `undefined` when a match needs none. */
  private firstTests(): CharacterTest[] | undefined {
    const tests = new Set<CharacterTest>();
    const places = new Set([0]);
    // This loop also comes to the places that it adds.
    for (const at of places) {
      const instruction = this.instructions[at];
      switch (instruction?.op) {
        case undefined:
        case 'match':
        case 'reference':
          return undefined;
        case 'look':
          places.add(instruction.next);
          break;
        case 'character':
          tests.add(instruction.test);
          break;
        case 'run':
          tests.add(instruction.test);
          places.add(at + 1);
          break;
        case 'jump':
          places.add(instruction.to);
          break;
        case 'split':
          places.add(instruction.first).add(instruction.second);
          break;
        default:
          places.add(at + 1);
      }
    }
    return [...tests];
  }

  private addChoice(items: readonly PatternNode[]): void {
    const jumps: Extract<Instruction, { op: 'jump' }>[] = [];
    for (const item of items.slice(0, -1)) {
      const split = this.addSplit();
      this.add(item);
      const jump = { op: 'jump' as const, to: 0 };
      jumps.push(jump);
      this.instructions.push(jump);
      split.second = this.instructions.length;
    }
    for (const item of items.slice(-1)) this.add(item);
    for (const jump of jumps) jump.to = this.instructions.length;
  }

  private addRepeat({ item, least, most, greedy, groups }: Extract<PatternNode, { type: 'repeat' }>): void {
    const round = () => {
      if (groups.to > groups.from) this.instructions.push({ op: 'forget', ...groups });
      this.add(item);
    };
    for (let count = 0; count < least; count++) {
      const start = this.instructions.length;
      round();
      // However many rounds of nothing there are, they come to nothing.
      if (this.instructions.length === start) break;
    }
    if (item.type === 'character' && greedy && most === Number.POSITIVE_INFINITY) {
      this.instructions.push({ op: 'run', test: this.testOf(item.source), ...this.newFork() });
      return;
    }
    const splits: Extract<Instruction, { op: 'split' }>[] = [];
    const optional = most === Number.POSITIVE_INFINITY ? 1 : most - least;
    for (let count = 0; count < optional; count++) {
      const start = this.instructions.length;
      splits.push(this.addSplit());
      if (canBeEmpty(item)) {
        const slot = this.slotCount++;
        this.instructions.push({ op: 'save', slot });
        const outer = this.round;
        this.round = slot;
        round();
        this.round = outer;
        this.instructions.push({ op: 'progress', slot });
      } else round();
      if (most === Number.POSITIVE_INFINITY) this.instructions.push({ op: 'jump', to: start });
    }
    const end = this.instructions.length;
    for (const split of splits) {
      if (greedy) split.second = end;
      else [split.first, split.second] = [end, split.first];
    }
  }

  private newFork(): Fork {
    return { id: this.splitCount++, round: this.round };
  }

  /** A split that goes on with the next instruction first. */
  private addSplit(): Extract<Instruction, { op: 'split' }> {
    const next = this.instructions.length + 1;
    const split = { op: 'split' as const, first: next, second: next, ...this.newFork() };
    this.instructions.push(split);
    return split;
  }

  /** The engine itself decides what a literal, an escape or a set matches. */
  private testOf(source: string): CharacterTest {
    const known = this.tests.get(source);
    if (known) return known;
    const expression = new RegExp(`^(?:${source})$`, this.flags);
    const test = remembering((code) => expression.test(String.fromCodePoint(code)));
    this.tests.set(source, test);
    return test;
  }
}

/** Remembers the answers of a test, so that each character is looked up only once. */
function remembering(test: CharacterTest): CharacterTest {
  const ascii: (boolean | undefined)[] = new Array(128).fill(undefined);
  const others = new Map<number, boolean>();
  return (code) => {
    const known = code < 128 ? ascii[code] : others.get(code);
    if (known !== undefined) return known;
    const matches = test(code);
    if (code < 128) ascii[code] = matches;
    else others.set(code, matches);
    return matches;
  };
}
