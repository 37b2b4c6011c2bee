import { LinearPattern } from './linear-pattern.ts';
import { growthOf, type PatternGrowth, type ReadPattern, readPattern } from './pattern-tree.ts';
import { notePatternWork } from './work.ts';

export interface PatternMatch {
  readonly index: number;
  /** Index after the last matched unit. */
  readonly end: number;
  /** The whole match at 0, then the groups; a group that took no part is `undefined`. */
  readonly groups: readonly (string | undefined)[];
}

/** Steps that the engine may take in the worst case: some 20 ms. */
const MAX_STEPS = 20_000_000;

const STEPS_PER_CALL = 20;

/** How much of the worst case counts as work done: few lines come near it, and after one that does a pause is due. */
const NOTED_PART = 0.1;

/**
 * A regular expression that can't run away. Nothing can interrupt the engine's own matching, so a text that may take
 * it too long goes the slower way that counts its steps.
 */
export class Expression {
  private readonly native: RegExp;
  private readonly pattern: ReadPattern;
  private readonly growth: PatternGrowth;
  /** The longest text that is left to the engine. */
  private readonly maxLength: number;
  /** Of several alternatives the longest has to win, where the engine takes the first. */
  private readonly longest: boolean;
  private steady: LinearPattern | undefined;

  /** `flags` are `i` and `u`, or some of them. Throws what the engine says about a faulty pattern. */
  constructor(
    source: string,
    private readonly flags: string,
    longest = false,
  ) {
    this.native = new RegExp(source, `g${flags}`);
    this.pattern = readPattern(source);
    this.growth = growthOf(this.pattern.tree);
    const { doubles, power, ways, steps, chooses } = this.growth;
    const lengthFor = (worst: number, growsWith: number) =>
      (MAX_STEPS / worst) ** (1 / growsWith) - growsWith;
    this.maxLength = doubles ? -1 : Math.max(lengthFor(ways * steps, power), lengthFor(ways, power + 1));
    this.longest = longest && chooses;
  }

  test(text: string): boolean {
    if (!this.leavesToEngine(text.length)) return this.steadyPattern.exec(text, 0) !== null;
    this.native.lastIndex = 0;
    return this.native.test(text);
  }

  exec(text: string, from: number): PatternMatch | null {
    if (!this.leavesToEngine(text.length - from)) return this.steadyPattern.exec(text, from, this.longest);
    this.native.lastIndex = from;
    const match = this.native.exec(text);
    if (match && this.longest) return this.steadyPattern.exec(text, match.index, true);
    return match && { index: match.index, end: match.index + match[0].length, groups: match };
  }

  private leavesToEngine(length: number): boolean {
    if (length > this.maxLength) return false;
    const { ways, power, steps } = this.growth;
    const isPlain = power === 1 && ways * steps < STEPS_PER_CALL;
    const worst = isPlain ? 0 : ways * Math.min(steps, length) * length ** power;
    notePatternWork(STEPS_PER_CALL + worst * NOTED_PART);
    return true;
  }

  private get steadyPattern(): LinearPattern {
    this.steady ??= new LinearPattern(this.pattern, this.flags);
    return this.steady;
  }
}
