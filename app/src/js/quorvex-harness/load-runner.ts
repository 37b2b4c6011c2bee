import type { HarnessRunner } from './runner-bundle.ts';

/** The bundle beside the page that holds interpreter and parser. */
const BUNDLE = 'harness.js';

export async function loadRunnerBundle(): Promise<HarnessRunner> {
  if (!globalThis.quorvexHarnessRunner) await loadScript(BUNDLE);
  const { quorvexHarnessRunner } = globalThis;
  if (!quorvexHarnessRunner) throw new Error('Quorvex Harness failed to load');
  return quorvexHarnessRunner;
}

function loadScript(source: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const script = document.createElement('script');
    script.src = source;
    script.onload = () => resolve();
    script.onerror = () => {
      // The next attempt needs an element of its own.
      script.remove();
      reject(new Error('Quorvex Harness failed to load'));
    };
    document.head.append(script);
  });
}

/** Loads something once for everybody. After a failure the next call tries again. */
export function loadOnce<Value>(load: () => Promise<Value>): () => Promise<Value> {
  let loading: Promise<Value> | undefined;
  return () => {
    loading ??= load().catch((error: unknown) => {
      loading = undefined;
      throw error;
    });
    return loading;
  };
}
