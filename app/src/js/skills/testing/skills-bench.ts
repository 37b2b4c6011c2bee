/** How long the worst archives hold the page at a stretch. */

import { MAX_HOLD_MS } from '../../testing/page-bench.ts';
import { importZip } from '../import/skill-import.ts';
import { deflated, madeUpArchive } from './made-up-archives.ts';

async function longestHoldMs(work: () => Promise<unknown>): Promise<number> {
  const { port1, port2 } = new MessageChannel();
  let longest = 0;
  let last = performance.now();
  const note = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  port1.onmessage = () => {
    note();
    port2.postMessage(null);
  };
  port2.postMessage(null);
  await Promise.allSettled([work()]);
  note();
  port1.close();
  return longest;
}

export async function benchSkills() {
  const bomb = await deflated('0'.repeat(2 ** 20), 900);
  const smallBomb = await deflated('0'.repeat(2 ** 20), 16);
  const several = (count: number, data: string | typeof bomb) =>
    Array.from({ length: count }, (_, index) => ({ path: index ? `${index}.md` : 'SKILL.md', data }));
  const archives = {
    'a bomb of 900 MB': several(1, bomb),
    '50 bombs': several(50, smallBomb),
    '10,000 entries': several(10_000, ''),
    '256 KB of open brackets': several(4, '['.repeat(65_000)),
    '256 KB of links': several(4, '[](1.md)'.repeat(8000)),
  };
  const rows = [];
  for (const [name, entries] of Object.entries(archives)) {
    const archive = await madeUpArchive(entries);
    const ours = await longestHoldMs(() => importZip(archive));
    rows.push({ name: `longest hold of ${name}`, ours, limit: MAX_HOLD_MS });
  }
  return rows;
}
