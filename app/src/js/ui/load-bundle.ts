/** Heavy parts of the page are bundles beside it, which load when a feature first needs them. */

/** A bundle hands itself over in a global, which `read` looks at. */
export async function loadBundle<Bundle>(
  source: string,
  read: () => Bundle | undefined,
  failure: string,
): Promise<Bundle> {
  if (!read()) await loadScript(source, failure);
  const bundle = read();
  if (!bundle) throw new Error(failure);
  return bundle;
}

function loadScript(source: string, failure: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const script = document.createElement('script');
    script.src = source;
    script.onload = () => resolve();
    script.onerror = () => {
      // The next attempt needs an element of its own.
      script.remove();
      reject(new Error(failure));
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
