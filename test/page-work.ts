/** What the page's processor does while something happens: counts, which a busy machine doesn't change. */
import type { Page } from 'puppeteer-core';

export interface PageWork {
  /** How many elements took their styles anew. */
  restyled: number;
  /** How many boxes were painted, each time that they were. */
  painted: number;
  /** For each layout that a script waited for, the function that asked. */
  forcedLayouts: string[];
}

interface TraceEvent {
  name: string;
  args: {
    elementCount?: number;
    beginData?: { stackTrace?: { functionName: string }[] };
  };
}

const CATEGORIES = ['devtools.timeline', 'disabled-by-default-devtools.timeline.stack'];

/** Counts from a script's first line, or the start of a user's act, to the picture that shows what it did. */
export async function watchWork(page: Page, act: string | (() => Promise<void>)): Promise<PageWork> {
  await page.tracing.start({ categories: CATEGORIES });
  if (typeof act !== 'string') await act();
  await page.evaluate(`(async () => {
    ${typeof act === 'string' ? act : ''};
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  })()`);
  const trace = new TextDecoder().decode(await page.tracing.stop());
  const { traceEvents } = JSON.parse(trace) as { traceEvents: TraceEvent[] };
  const work: PageWork = { restyled: 0, painted: 0, forcedLayouts: [] };
  for (const { name, args } of traceEvents) {
    if (name === 'UpdateLayoutTree') work.restyled += args.elementCount ?? 0;
    if (name === 'Paint') work.painted += 1;
    const [asker] = (name === 'Layout' && args.beginData?.stackTrace) || [];
    if (asker) work.forcedLayouts.push(asker.functionName);
  }
  return work;
}
