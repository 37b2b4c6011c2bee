/** What a run tells the dashboard: in order, one request at a time, its texts gathered for a moment. */

import { errorMessage } from '../../core/errors.ts';

const FLUSH_DELAY_MS = 700;
const MAX_POST_ATTEMPTS = 4;
const RETRY_DELAY_MS = 2000;

const RUN_STATUSES = ['running', 'done', 'stopped', 'error', 'ignored'] as const;
export type RunStatus = (typeof RUN_STATUSES)[number];

export function readRunStatus(value: unknown): RunStatus | null {
  return RUN_STATUSES.find((status) => status === value) ?? null;
}

export type RunEvent = { kind: 'status'; text: RunStatus } | { kind: 'text'; text: string };

export type Timer = ReturnType<typeof setTimeout>;

export interface Transport {
  fetchImpl(url: string, init: RequestInit): Promise<Response>;
  setTimer(step: () => void, delayMs: number): Timer;
  clearTimer(timer: Timer | undefined): void;
}

export interface RunAddress {
  id: string;
  apiKey: string;
  edgeUrl: string;
}

export class RunEvents {
  private readonly queue: RunEvent[] = [];
  private flushTimer: Timer | undefined;
  private posting: Promise<void> | null = null;

  constructor(
    private readonly address: RunAddress,
    private readonly transport: Transport,
  ) {}

  /** A status leaves at once and takes the waiting texts along. A run without id or key has nobody to tell. */
  report(event: RunEvent): void {
    if (!this.address.id || !this.address.apiKey) return;
    this.queue.push(event);
    if (event.kind === 'status') void this.flush();
    else this.flushTimer ??= this.transport.setTimer(() => void this.flush(), FLUSH_DELAY_MS);
  }

  /** Resolves once all that was reported is delivered or given up. */
  whenDelivered(): Promise<void> {
    return this.flush();
  }

  private flush(): Promise<void> {
    this.transport.clearTimer(this.flushTimer);
    this.flushTimer = undefined;
    if (!this.posting && this.queue.length > 0) {
      this.posting = this.post(this.queue.splice(0)).then(() => {
        this.posting = null;
        return this.flush();
      });
    }
    return this.posting ?? Promise.resolve();
  }

  /** Never rejects: a batch that can't be delivered is lost, and the later ones still go. */
  private async post(events: RunEvent[]): Promise<void> {
    for (let attempt = 1; attempt <= MAX_POST_ATTEMPTS; attempt += 1) {
      if (await this.tryToPost(events)) return;
      await new Promise<void>((resolve) => this.transport.setTimer(resolve, RETRY_DELAY_MS * attempt));
    }
  }

  /** Posts the events once. False when another attempt may help. */
  private async tryToPost(events: RunEvent[]): Promise<boolean> {
    const { id, apiKey, edgeUrl } = this.address;
    try {
      const { ok, status } = await this.transport.fetchImpl(
        `${edgeUrl}/remote-prompt/${encodeURIComponent(id)}/events`,
        {
          method: 'POST',
          headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
          body: JSON.stringify({ events }),
        },
      );
      const isRefused = status >= 400 && status < 500;
      if (isRefused) console.warn('[REMOTE_PROMPT] Edge refused events:', status);
      return ok || isRefused;
    } catch (error) {
      console.warn('[REMOTE_PROMPT] Event post failed:', errorMessage(error));
      return false;
    }
  }
}
