import { expect, test } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { buildHistory, type HistoryCandidate, selectReconstructionMessages } from './history.ts';

/** 'uuah': two users, an answer, a tool hint; contents count each kind from 1. */
function candidates(kinds: string): HistoryCandidate[] {
  const counts: Record<string, number> = {};
  return [...kinds].map((kind) => {
    counts[kind] = (counts[kind] ?? 0) + 1;
    const content = `${kind}${counts[kind]}`;
    if (kind === 'u') return { role: 'user', content };
    return { role: 'assistant', content, toolHint: kind === 'h' };
  });
}

test.each([
  // kinds, limits, users, answers and hints kept
  ['ua'.repeat(30), [40, 40], [20, 20, 0]],
  [`${'u'.repeat(30)}${'a'.repeat(5)}${'h'.repeat(10)}`, [40, 40], [30, 5, 5]],
  ['u'.repeat(50), [40, 40], [40, 0, 0]],
  ['ua'.repeat(20), [24, 12], [12, 12, 0]],
  ['', [40, 40], [0, 0, 0]],
] as const)('%s with limits %o keeps %o', (kinds, [messages, users], counts) => {
  const all = candidates(kinds);
  const kept = selectReconstructionMessages(all, messages, users).map(({ content }) => content);
  expect(['u', 'a', 'h'].map((kind) => kept.filter((text) => text.startsWith(kind)).length)).toEqual(counts);
  // The newest of each, in the order of the timeline.
  expect(kept).toEqual(all.map(({ content }) => content).filter((content) => kept.includes(content)));
  if (counts[0] > 0) expect(kept).toContain(`u${[...kinds].filter((kind) => kind === 'u').length}`);
});

const image = { mime_type: 'image/png', data: '' };
const timeline = [
  { type: 'user', content: ' build ', images: [] },
  { type: 'status', text: 'Thinking', finalized: true },
  { type: 'status', text: 'Read A', finalized: true },
  { type: 'assistant', content: 'built' },
  { type: 'user', content: '', images: [image, image] },
  { type: 'error', content: 'failed' },
  { type: 'user', content: '' },
].map((item, index) => ({ ...item, id: String(index), timestamp: index })) as TimelineItem[];

test.each([
  ['claude', 3, ['build', '[Tool: Read A]', 'built', '[2 images attached]']],
  ['codex', 0, ['build', 'built', '[2 images attached]']],
  ['codex', 3, ['built', '[2 images attached]']],
  ['codex', 99, ['build', 'built', '[2 images attached]']], // a rewind has cut the timeline before the compact
] as const)('%s, compacted at %i, hears %o', (provider, codexCompactedTimelineIndex, contents) => {
  const history = buildHistory({ timeline, codexCompactedTimelineIndex }, provider);
  expect(history.map(({ content }) => content)).toEqual(contents);
});
