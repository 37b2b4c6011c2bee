/** Pieces of the sentences that count and name files and skills. */

/** counted(2, 'file was', 'files were') is "2 files were". */
export function counted(count: number, one: string, several: string): string {
  return `${count} ${count === 1 ? one : several}`;
}

export function firstPaths(paths: readonly string[], shown = 4): string {
  return [...paths.slice(0, shown), ...(paths.length > shown ? ['…'] : [])].join(', ');
}
