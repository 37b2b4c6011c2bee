import { LinearPattern } from './linear-pattern.ts';
import { growthOf, type ReadPattern, readPattern } from './pattern-tree.ts';

export interface PatternMatch {
  readonly index: number;
  /** Index after the last matched unit. */
  readonly end: number;
  /** The whole match at 0, then the groups; a group that took no part is `undefined`. */
  readonly groups: readonly (string | undefined)[];
}

/** Up to here even work that doubles with every character stays short. */
const SHORT_TEXT = 20;

/** Steps that the engine may take in the worst case: some 50 ms. */
const MAX_STEPS = 50_000_000;

/**
 * A regular expression that can't run away. Nothing can interrupt the engine's own matching, so a text that may take
 * it too long goes the slower, but steady way, unless the pattern looks around or refers back to a group.
 */
export class Expression {
  private readonly native: RegExp;
  private readonly pattern: ReadPattern | undefined;
  /** The longest text that is left to the engine. */
  private readonly maxLength: number = Number.POSITIVE_INFINITY;
  private steady: LinearPattern | undefined;

  /** `flags` are `i` and `u`, or some of them. Throws what the engine says about a faulty pattern. */
  constructor(
    source: string,
    private readonly flags: string,
  ) {
    this.native = new RegExp(source, `g${flags}`);
    this.pattern = readPattern(source);
    if (!this.pattern) return;
    const { doubles, power } = growthOf(this.pattern.tree);
    this.maxLength = doubles ? SHORT_TEXT : MAX_STEPS ** (1 / power);
  }

  test(text: string): boolean {
    if (text.length > this.maxLength) return this.exec(text, 0) !== null;
    this.native.lastIndex = 0;
    return this.native.test(text);
  }

  exec(text: string, from: number): PatternMatch | null {
    if (this.pattern && text.length - from > this.maxLength) {
      this.steady ??= new LinearPattern(this.pattern, this.flags);
      return this.steady.exec(text, from);
    }
    this.native.lastIndex = from;
    const match = this.native.exec(text);
    return match && { index: match.index, end: match.index + match[0].length, groups: match };
  }
}
