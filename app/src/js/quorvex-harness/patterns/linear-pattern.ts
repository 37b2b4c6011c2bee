import { ShellError } from '../results.ts';
import type { PatternMatch } from './expression.ts';
import { type Fork, type Instruction, type Look, PatternProgram } from './pattern-program.ts';
import type { ReadPattern } from './pattern-tree.ts';
import { RetryStack } from './retry-stack.ts';
import { checkSearchTime, notePatternWork, STEPS_PER_CHECK } from './work.ts';

/** 32 MB of memory for one text. */
const MAX_MARKS = 2 ** 28;

/** The most steps of one search in one text: well below 100 ms. */
const MAX_STEPS = 2_000_000;

/** A choice that can't be marked is what runs away, and the first such search runs before the engine has optimised it. */
const UNMARKED_STEPS = 10;

/** Passing over a character costs this much of a step. */
const SCAN_STEP = 0.25;

/**
 * Matches a pattern in a time that grows with the length of the text and no faster. The engine's own expressions are
 * quicker as a rule, but with some patterns they try a number of ways that doubles with every character.
 * Looking around and referring back can't be done in that time, so there is a bound on the steps as well.
 */
export class LinearPattern {
  /** One bit for each split at each index: set once what follows from there has been tried. */
  private marks = new Uint32Array(0);
  private highestMark = 0;
  private steps = 0;
  /** How many steps may be taken until the next look at the clock. */
  private checkAt = 0;
  private endsAt = 0;
  /** The retries of the pattern itself, then those of each look inside the other. */
  private readonly retries: RetryStack[] = [];
  private depth = 0;
  private text = '';
  private from = 0;
  private readonly captures: Int32Array;

  private readonly program: PatternProgram;
  private readonly groupCount: number;
  private readonly byCharacter: boolean;
  private readonly ignoreCase: boolean;
  private readonly refersBack: boolean;

  /** `flags` are `i` and `u`, or some of them. */
  constructor(pattern: ReadPattern, flags: string) {
    this.program = new PatternProgram(pattern, flags);
    this.groupCount = pattern.groupCount;
    this.byCharacter = flags.includes('u');
    this.ignoreCase = flags.includes('i');
    this.refersBack = pattern.refersBack;
    this.captures = new Int32Array(this.program.slotCount);
  }

  /** With `longest`, of all matches that begin leftmost the longest, not the first. */
  exec(text: string, from: number, longest = false): PatternMatch | null {
    this.clearMarks((text.length - from + 1) * this.program.splitCount);
    const { canBegin } = this.program;
    this.text = text;
    this.from = from;
    this.steps = 0;
    this.checkAt = STEPS_PER_CHECK;
    this.endsAt = 0;
    this.depth = 0;
    this.captures.fill(-1);
    let found: PatternMatch | null = null;
    const accept = (end: number) => {
      this.steps += this.groupCount;
      if (!found || end > found.end) found = this.toMatch(text, this.captures);
      return !longest || end === text.length;
    };
    for (let start = from; !found && start <= text.length; ) {
      const code = this.codeAt(text, start);
      // Most places can't begin a match, and one look tells.
      if (!canBegin || (code !== undefined && canBegin(code))) this.matchAt(0, start, accept);
      start += (code ?? 0) > 0xffff ? 2 : 1;
    }
    notePatternWork(this.steps);
    return found;
  }

  private toMatch(text: string, captures: Int32Array): PatternMatch {
    const groups = Array.from({ length: this.groupCount }, (_, group) => {
      const [start = -1, end = -1] = captures.subarray(2 * group, 2 * group + 2);
      return start < 0 || end < 0 ? undefined : text.slice(start, end);
    });
    const [index = 0, end = 0] = captures;
    return { index, end, groups };
  }

  /** Only what the last search touched has to be cleared, so many matches in one text stay quick. */
  private clearMarks(needed: number): void {
    if (needed > MAX_MARKS) throw new ShellError('line too long for this regular expression', 2);
    const words = Math.ceil(needed / 32);
    if (this.marks.length < words) this.marks = new Uint32Array(words);
    else this.marks.fill(0, 0, (this.highestMark >>> 5) + 1);
    this.highestMark = 0;
  }

  /** False when what follows has been tried from there before. */
  private isFirstVisit({ id, round }: Fork, index: number): boolean {
    // In these cases what follows depends on more than the index: on captures, on where the look began, or on
    // whether the round has matched anything yet.
    if (this.refersBack || this.depth > 0) {
      this.steps += UNMARKED_STEPS;
      return true;
    }
    if (round >= 0 && this.captures[round] === index) return true;
    const mark = (index - this.from) * this.program.splitCount + id;
    const word = mark >>> 5;
    const bit = 1 << (mark & 31);
    const marked = this.marks[word] ?? 0;
    if (marked & bit) return false;
    this.marks[word] = marked | bit;
    if (mark > this.highestMark) this.highestMark = mark;
    return true;
  }

  /**
   * Follows one way through the program and, where it ends, goes back to the last choice. A choice that was made at
   * the same index before has failed before, whatever the start was. Without a match the captures are as they were.
   */
  private matchAt(first: number, start: number, accept: (end: number) => boolean): boolean {
    const { text, captures } = this;
    const retries = this.emptyRetries();
    const { instructions } = this.program;
    let at = first;
    let index = start;
    while (true) {
      if (++this.steps > this.checkAt) this.checkCost();
      const instruction = instructions[at];
      let goesOn = false;
      switch (instruction?.op) {
        case 'match':
          if (accept(index)) return true;
          break;
        case 'look':
          goesOn = this.looks(instruction, at + 1, index, retries);
          at = instruction.next;
          break;
        case 'reference':
          index = this.endOfReference(instruction.group, index);
          goesOn = index >= 0;
          at++;
          break;
        case 'character': {
          const code = this.codeAt(text, index);
          goesOn = code !== undefined && instruction.test(code);
          if (goesOn) index += (code ?? 0) > 0xffff ? 2 : 1;
          at++;
          break;
        }
        case 'assertion':
          goesOn = holds(instruction.source, text, index);
          at++;
          break;
        case 'run': {
          goesOn = this.isFirstVisit(instruction, index);
          at++;
          const end = goesOn ? this.endOfRun(instruction, text, index) : index;
          if (end > index) retries.push(at, this.indexBefore(text, end), index);
          index = end;
          break;
        }
        case 'split':
          goesOn = this.isFirstVisit(instruction, index);
          if (goesOn) retries.push(instruction.second, index);
          at = instruction.first;
          break;
        case 'jump':
          goesOn = true;
          at = instruction.to;
          break;
        case 'save':
          goesOn = true;
          retries.push(~instruction.slot, captures[instruction.slot] ?? -1);
          captures[instruction.slot] = index;
          at++;
          break;
        case 'progress':
          goesOn = captures[instruction.slot] !== index;
          at++;
          break;
        case 'forget':
          goesOn = true;
          this.steps += (instruction.to - instruction.from) * SCAN_STEP;
          for (let slot = 2 * instruction.from; slot < 2 * instruction.to; slot++) {
            retries.push(~slot, captures[slot] ?? -1);
            captures[slot] = -1;
          }
          at++;
          break;
      }
      while (!goesOn) {
        if (!retries.pop()) return false;
        const { target, value, least } = retries;
        if (target < 0) captures[~target] = value;
        else {
          if (value > least) retries.push(target, this.indexBefore(text, value), least);
          at = target;
          index = value;
          goesOn = true;
        }
      }
    }
  }

  private checkCost(): void {
    if (this.steps > MAX_STEPS) throw new ShellError('regular expression too costly for this line', 2);
    this.endsAt = checkSearchTime(this.endsAt, 'regular expression');
    this.checkAt = Math.min(this.steps + STEPS_PER_CHECK, MAX_STEPS);
  }

  private emptyRetries(): RetryStack {
    const retries = this.retries[this.depth] ?? new RetryStack();
    this.retries[this.depth] = retries;
    retries.clear();
    return retries;
  }

  /** What a look captures is taken back with the `retries` of the way that it stands on. */
  private looks(
    { behind, negated, width }: Look,
    first: number,
    index: number,
    retries: RetryStack,
  ): boolean {
    for (let slot = 2; slot < 2 * this.groupCount; slot++) retries.push(~slot, this.captures[slot] ?? -1);
    this.steps += this.groupCount;
    const earliest = behind ? Math.max(0, index - (this.byCharacter ? 2 * width : width)) : index;
    const accept = (end: number) => !behind || end === index;
    let found = false;
    this.depth++;
    for (let start = earliest; !found && start <= index; start++) found = this.matchAt(first, start, accept);
    this.depth--;
    return found !== negated;
  }

  /** Index after the group's text when that stands here too, else -1. */
  private endOfReference(group: number, index: number): number {
    const start = this.captures[2 * group] ?? -1;
    const end = this.captures[2 * group + 1] ?? -1;
    if (start < 0 || end < start) return index;
    this.steps += (end - start) * SCAN_STEP;
    const wanted = this.text.slice(start, end);
    const found = this.text.slice(index, index + wanted.length);
    const isSame = this.ignoreCase ? found.toLowerCase() === wanted.toLowerCase() : found === wanted;
    return isSame ? index + wanted.length : -1;
  }

  private endOfRun(run: Extract<Instruction, { op: 'run' }>, text: string, start: number): number {
    let end = start;
    while (true) {
      const code = this.codeAt(text, end);
      if (code === undefined || !run.test(code)) return end;
      this.steps += SCAN_STEP;
      const next = end + (code > 0xffff ? 2 : 1);
      if (!this.isFirstVisit(run, next)) return end;
      end = next;
    }
  }

  private indexBefore(text: string, index: number): number {
    return this.byCharacter && (text.codePointAt(index - 2) ?? 0) > 0xffff ? index - 2 : index - 1;
  }

  private codeAt(text: string, index: number): number | undefined {
    if (index >= text.length) return undefined;
    return this.byCharacter ? text.codePointAt(index) : text.charCodeAt(index);
  }
}

function holds(assertion: string, text: string, index: number): boolean {
  if (assertion === '^') return index === 0;
  if (assertion === '$') return index === text.length;
  const atBoundary = isWordCharacter(text, index - 1) !== isWordCharacter(text, index);
  return atBoundary === (assertion === '\\b');
}

const WORD_CHARACTERS = Uint8Array.from({ length: 128 }, (_, code) =>
  Number(/\w/.test(String.fromCharCode(code))),
);

function isWordCharacter(text: string, index: number): boolean {
  return WORD_CHARACTERS[text.charCodeAt(index)] === 1;
}
