/** Tells whoever follows turns that one has ended, however it did, and what the helper has sent. */
import type { InboundFrame, Received } from '../protocol/frames.ts';
import type { SentOperation } from './contracts/conversation.ts';

export type TurnEndReason =
  | 'done'
  /** By the user, whether or not the helper has confirmed it. */
  | 'stopped'
  | 'error'
  /** The turn never left: there was no connection, or its runtime could not be set up. */
  | 'unsent'
  /** The connection was lost while it ran. Told when the next one opens. */
  | 'disconnected'
  /** The turn's chat is about to be deleted. */
  | 'deleted';

export interface TurnEnded {
  chatId: string;
  /** Null for a turn that never left, and for one that this page didn't send. */
  request: SentOperation | null;
  reason: TurnEndReason;
  /** What went wrong; empty when nothing did. */
  text: string;
  /** A frame ended it, which `observe` gets next. */
  byFrame: boolean;
}

export type FrameObserver = (frame: Received<InboundFrame>, chatId: string | null) => void;

/** A listener that throws keeps neither the others from hearing nor a turn from ending. */
class Listeners<Args extends unknown[]> {
  private readonly listeners = new Set<(...args: Args) => void>();

  constructor(private readonly failure: string) {}

  add(listener: (...args: Args) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  call(...args: Args): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(...args);
      } catch (error) {
        console.error(this.failure, error);
      }
    }
  }
}

/** Reached as `store.turns`, so a manager may subscribe while it is constructed. */
export class TurnEvents {
  private readonly ends = new Listeners<[TurnEnded]>('[TURN END] A listener failed:');
  private readonly frames = new Listeners<Parameters<FrameObserver>>('[REMOTE_PROMPT] observe failed:');

  /**
   * Once for each turn. The chat is idle by then, its rows are closed and its error is written; still to come are the
   * clearing of its playtest state, its redraw and its next queued prompt. A listener may write into the timeline and
   * hold the queue, but starts no turn.
   */
  onEnded(listener: (end: TurnEnded) => void): () => void {
    return this.ends.add(listener);
  }

  /**
   * Every frame after its handler has run, with the chat that it was routed to: also one of an unknown type, and one
   * that had to wait for its chat's file. Neither `remote_prompt` nor the late end of a turn that is over.
   */
  observe(observer: FrameObserver): () => void {
    return this.frames.add(observer);
  }

  announceEnd(end: TurnEnded): void {
    this.ends.call(end);
  }

  announceFrame(frame: Received<InboundFrame>, chatId: string | null): void {
    this.frames.call(frame, chatId);
  }
}
