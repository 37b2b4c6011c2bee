/**
 * What a test can make a route do wrong. Faults are plain data, so that the test's process can hand them to a peer in
 * another process through a file. There is no route to set them.
 */
import { isRecord } from './values.ts';

type FaultEffect =
  /** The request gets another answer in place of the real one; nothing is done. */
  | { effect: 'answer'; status: number; headers?: Record<string, string>; json?: unknown; body?: string }
  /** The page of a proxy that finds nobody behind it. */
  | { effect: 'bad-gateway' }
  | { effect: 'hang' }
  | { effect: 'delay'; ms: number }
  /** The work is done, then the connection ends without an answer. */
  | { effect: 'lose-answer' }
  /** The connection ends after so many bytes of the body. */
  | { effect: 'cut'; bytes: number }
  /** Nothing more comes after so many bytes of the body, and the connection stays open. */
  | { effect: 'stall'; bytes: number }
  /** The real answer with other headers; null takes one away. */
  | { effect: 'headers'; headers: Record<string, string | null> }
  /** The real JSON answer with other fields. */
  | { effect: 'fields'; set?: Record<string, unknown>; remove?: string[] };

export type Fault = FaultEffect & {
  /** Method and pattern as in the peer's route table: "POST /storage/v1/commit"; "*" is every route. */
  route: string;
  /** The fault strikes only requests whose JSON body or query holds these values. */
  where?: Record<string, string | number | boolean>;
  /** How often it strikes; without it, always. */
  times?: number;
};

export function matches(where: Fault['where'], fields: unknown): boolean {
  if (!where) return true;
  return isRecord(fields) && Object.entries(where).every(([name, value]) => fields[name] === value);
}

/** Counts the strikes of faults that strike only so often. Equal faults that a file brings again count on. */
export class FaultCounter {
  readonly #strikes = new Map<string, number>();

  /** The first of the faults that applies, counted as struck. */
  take(faults: readonly Fault[], applies: (fault: Fault) => boolean): Fault | null {
    for (const fault of faults) {
      if (!applies(fault)) continue;
      if (fault.times === undefined) return fault;
      const key = JSON.stringify(fault);
      const strikes = this.#strikes.get(key) ?? 0;
      if (strikes >= fault.times) continue;
      this.#strikes.set(key, strikes + 1);
      return fault;
    }
    return null;
  }
}
