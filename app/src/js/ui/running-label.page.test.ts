/*
 * Draws running labels in two places under the loaded styles and checks which properties the
 * page's animations change.
 */
import { afterEach, expect, test } from 'vitest';
import { loadStyles } from '../testing/load-styles.ts';
import { bareLabelNodes } from '../timeline/activity/row-text.ts';
import { el } from './dom.ts';
import { setRunningLabel } from './running-label.ts';

afterEach(() => document.body.replaceChildren());

test('a running label moves by transforms alone, which wake the page for no frame', async () => {
  await loadStyles();
  const title = el('span', { class: 'thinking-title' });
  setRunningLabel(title, 'Thinking');
  const row = el('div', { class: 'message-status status-active' }, bareLabelNodes('Reading'));
  document.body.append(row, el('div', { class: 'thinking-streaming' }, title));
  const moving = document.getAnimations().map(({ effect }) => {
    if (!(effect instanceof KeyframeEffect)) return [];
    const [frame] = effect.getKeyframes();
    // The pseudo-element comes first and is skipped in the comparison below. A keyframe also lists
    // its offsets, easing and composite mode, which are no animated properties.
    return [
      effect.pseudoElement,
      ...Object.keys(frame ?? {}).filter((key) => !/offset|easing|composite/i.test(key)),
    ];
  });
  expect(moving).toHaveLength(5);
  expect(new Set(moving.map(([, ...properties]) => properties.join()))).toEqual(new Set(['transform']));
  // `setRunningLabel` gives the light its copy of the words in a data attribute, so they don't
  // count twice in the text.
  expect([row.textContent, title.textContent]).toEqual(['Reading', 'Thinking']);
});
