/** The runs whose end the dashboard hasn't heard yet are noted: a page that goes leaves them to the next one. */
import type { RemotePrompt } from '../../core/contracts/conversation.ts';
import { asRecord, isRecord, readList, readText } from '../../core/outside-values.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';
import { type RunStatus, readRunStatus } from './run-events.ts';

export interface OpenRun {
  id: string;
  /** Its account is the one that the dashboard belongs to. Empty before the run has a chat. */
  chatId: string;
  /** Reported, but perhaps not delivered. */
  end: RunStatus | null;
  /** Came when the page was about to go, and has yet to run. */
  waiting?: { prompt: RemotePrompt; since: number };
}

function readWaiting(value: unknown): OpenRun['waiting'] {
  if (!isRecord(value)) return;
  return { prompt: asRecord(value.prompt), since: Number(value.since) || 0 };
}

export class OpenRuns {
  private runs: OpenRun[] = readList(getJSON(KEYS.dashboardRuns, null))
    .filter(isRecord)
    .map(({ id, chatId, end, waiting }) => ({
      id: readText(id),
      chatId: readText(chatId),
      end: readRunStatus(end),
      waiting: readWaiting(waiting),
    }))
    .filter(({ id }) => id);

  get all(): readonly OpenRun[] {
    return this.runs;
  }

  /** A run without an id has nobody to tell. */
  note(run: OpenRun): void {
    if (run.id) this.write([...this.runs.filter(({ id }) => id !== run.id), run]);
  }

  forget(runId: string): void {
    if (this.runs.some(({ id }) => id === runId)) this.write(this.runs.filter(({ id }) => id !== runId));
  }

  private write(runs: OpenRun[]): void {
    this.runs = runs;
    set(KEYS.dashboardRuns, JSON.stringify(runs));
  }
}
