/** The first few for a sentence, and a sign that there are more. */
export function firstPaths(paths: readonly string[], shown = 4): string {
  return [...paths.slice(0, shown), ...(paths.length > shown ? ['…'] : [])].join(', ');
}
