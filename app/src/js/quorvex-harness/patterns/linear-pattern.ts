import { ShellError } from '../results.ts';
import type { PatternMatch } from './expression.ts';
import { type Instruction, PatternProgram } from './pattern-program.ts';
import type { ReadPattern } from './pattern-tree.ts';
import { RetryStack } from './retry-stack.ts';

/** Stands for the character after the last one. */
const END_OF_TEXT = -1;

/** 32 MB of memory for one text. */
const MAX_MARKS = 2 ** 28;

/**
 * Matches a pattern in a time that grows with the length of the text and no faster. The engine's own expressions are
 * quicker as a rule, but with some patterns they try a number of ways that doubles with every character.
 */
export class LinearPattern {
  /** One bit for each split at each index: set once what follows from there has been tried. */
  private marks = new Uint32Array(0);
  private highestMark = 0;
  private readonly retries = new RetryStack();

  private readonly program: PatternProgram;
  private readonly groupCount: number;
  private readonly byCharacter: boolean;

  /** `flags` are `i` and `u`, or some of them. */
  constructor(pattern: ReadPattern, flags: string) {
    this.program = new PatternProgram(pattern, flags);
    this.groupCount = pattern.groupCount;
    this.byCharacter = flags.includes('u');
  }

  exec(text: string, from: number): PatternMatch | null {
    this.clearMarks((text.length - from + 1) * this.program.splitCount);
    const { firstCharacters, slotCount } = this.program;
    const captures = new Int32Array(slotCount).fill(-1);
    this.retries.clear();
    for (let start = from; start <= text.length; ) {
      const code = this.codeAt(text, start) ?? END_OF_TEXT;
      // Most places can't begin a match, and one look tells.
      if (firstCharacters?.[code] !== 0 && this.matchAt(text, start, from, captures)) {
        return this.toMatch(text, captures);
      }
      start += code > 0xffff ? 2 : 1;
    }
    return null;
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
    if (needed > MAX_MARKS) throw new ShellError('line too long for this regular expression');
    const words = Math.ceil(needed / 32);
    if (this.marks.length < words) this.marks = new Uint32Array(words);
    else this.marks.fill(0, 0, (this.highestMark >>> 5) + 1);
    this.highestMark = 0;
  }

  /** False when what follows has been tried from there before. */
  private isFirstVisit(split: number, distance: number): boolean {
    const mark = distance * this.program.splitCount + split;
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
  private matchAt(text: string, start: number, from: number, captures: Int32Array): boolean {
    const { retries } = this;
    const { instructions } = this.program;
    let at = 0;
    let index = start;
    while (true) {
      const instruction = instructions[at];
      let goesOn = false;
      switch (instruction?.op) {
        case 'match':
          return true;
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
          goesOn = this.isFirstVisit(instruction.id, index - from);
          at++;
          const end = goesOn ? this.endOfRun(instruction, text, index, from) : index;
          if (end > index) retries.push(at, this.indexBefore(text, end), index);
          index = end;
          break;
        }
        case 'split':
          goesOn = this.isFirstVisit(instruction.id, index - from);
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

  private endOfRun(
    { id, test }: Extract<Instruction, { op: 'run' }>,
    text: string,
    start: number,
    from: number,
  ): number {
    let end = start;
    while (true) {
      const code = this.codeAt(text, end);
      if (code === undefined || !test(code)) return end;
      const next = end + (code > 0xffff ? 2 : 1);
      if (!this.isFirstVisit(id, next - from)) return end;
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

function isWordCharacter(text: string, index: number): boolean {
  return /\w/.test(text.charAt(index));
}
