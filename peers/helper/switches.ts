/**
 * What a test can ask of the helper: faults of its routes and its socket, and turns played from a script in place of the
 * agent. All of it is plain data, read anew whenever it counts. A test that runs the helper in its own process changes the
 * record it has handed over; one that starts the whole application writes the record, as JSON, to the file that
 * `QUORVEX_HELPER_SWITCHES` names.
 */
import { readFileSync } from 'node:fs';
import type { Fault } from '../shared/faults.ts';
import { type Fields, isRecord, parseJson } from '../shared/values.ts';

export type TurnStep =
  /** Any frame, before or after the last one; `session_id` is the turn's unless given. */
  | { send: Fields }
  /** The frame that ends the turn; chat and stamp are the turn's unless given. */
  | { end: Fields }
  /** Anything at all as one text frame. */
  | { sendText: string }
  | { wait: number }
  /** Until the user does it. With `stop: 'never'` the script itself confirms a stop. */
  | { until: 'stop' | 'steer' }
  /** A command line for the application's shell. */
  | { run: string }
  /** Ends the connection; the turn is over. */
  | { close: number };

export interface TurnScript {
  /** The script plays only in turns whose prompt holds this text. */
  prompt?: string;
  /** How many turns it plays; without it, all. */
  times?: number;
  /** A turn still open after the last step ends with `done`. */
  steps: TurnStep[];
}

export interface HelperSwitches {
  faults?: Fault[];
  turns?: TurnScript[];
  /** Milliseconds between the agent's steps. */
  pace?: number;
  /** A file in the user-data folder that gets every frame of the page as a line, from the first on and keys included. */
  frameLog?: string;

  neverReady?: boolean;
  /** Exit code of a helper that ends before it is ready, or so many milliseconds after. */
  exitBeforeReady?: number;
  exitAfterMs?: number;
  ignoreTermination?: boolean;

  /** Knows neither skills nor MCP servers, and runs what it doesn't know as a turn. */
  older?: boolean;
  /** Takes sockets without a token. Only for short automated runs: any page could connect. */
  withoutLocalAuth?: boolean;

  /** The default is at once. */
  stop?: 'late' | 'never' | 'done';
  rejectSteers?: boolean;
  /** Takes answers to questions and decisions on plans, which it else refuses: no call of its own waits for one. */
  acceptPlanDecisions?: boolean;
  /** The charge of a managed turn comes after its end. */
  lateCharge?: boolean;
  /** Frames of a chat don't name it. */
  withoutSessionId?: boolean;
  /** Ends the connection when the agent sends its first command line. */
  closeDuringRun?: boolean;
}

/** Begins a line of the helper's log that reports a breach of the socket's contract by the page. */
export const BREACH = 'Breach of contract: ';

/** A missing or unreadable file stands for no switches: the test may be about to write it. */
export function readSwitchFile(path: string | undefined): HelperSwitches {
  if (!path) return {};
  try {
    const value = parseJson(readFileSync(path, 'utf8'));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
