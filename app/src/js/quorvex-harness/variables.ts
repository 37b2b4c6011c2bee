/** Runs an action that may change some variables, and gives them their earlier state back, also when it fails. */
export async function restoringVariables<T>(
  env: Map<string, string>,
  names: Iterable<string>,
  action: () => Promise<T>,
): Promise<T> {
  const previous = [...names].map((name) => [name, env.get(name)] as const);
  try {
    return await action();
  } finally {
    restoreVariables(env, previous);
  }
}

export function restoreVariables(
  env: Map<string, string>,
  previous: Iterable<readonly [name: string, value: string | undefined]>,
): void {
  for (const [name, value] of previous) {
    if (value === undefined) env.delete(name);
    else env.set(name, value);
  }
}
