import { loadModule } from '../load-module.mjs';

/** @returns {Promise<import('../bench-kit.mjs').Row[]>} */
export async function bench() {
  /** @type {{ benchHarness(): Promise<{ name: string, harnessMs: number, realMs: number }[]> }} */
  const { benchHarness } = await loadModule('app/src/js/quorvex-harness/bench.ts');
  const rows = await benchHarness();
  return rows.map(({ name, harnessMs, realMs }) => ({
    name,
    ours: harnessMs,
    other: 'real tool',
    theirs: realMs,
  }));
}
