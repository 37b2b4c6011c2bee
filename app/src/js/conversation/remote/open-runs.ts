/** The runs whose end the dashboard hasn't heard yet are noted: a page that goes leaves them to the next one. */
import { isRecord, readList, readText } from '../../core/outside-values.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';
import { type RunStatus, readRunStatus } from './run-events.ts';

export interface OpenRun {
  id: string;
  /** Its account is the one that the dashboard belongs to. */
  chatId: string;
  /** Reported, but perhaps not delivered. */
  end: RunStatus | null;
}

export class OpenRuns {
  private runs: OpenRun[] = readList(getJSON(KEYS.dashboardRuns, null))
    .filter(isRecord)
    .map(({ id, chatId, end }) => ({ id: readText(id), chatId: readText(chatId), end: readRunStatus(end) }))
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
