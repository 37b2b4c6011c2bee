/** The shell harness, as the hub and the sender use it. */
import type { InboundFrame } from '../../protocol/frames.ts';

export interface QuorvexHarnessApi {
  /** Takes a command request: runs it without waiting and answers with a frame of its own. */
  handleMessage(frame: InboundFrame): boolean;
  /** Takes the answer to a file operation. */
  handleFSResponse(frame: InboundFrame): boolean;
  /** Loads runner and parser ahead of the first command. */
  warmParser(): void;
}
