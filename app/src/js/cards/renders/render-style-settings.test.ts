/*
 * Sends stored values through normalizeRenderStyle and renderStyleMessage and compares the
 * resulting `render_style`. The rows cover nothing stored, untidy spelling, unknown values,
 * toggles equal to the preset's and a name found on Object's prototype.
 */
import { expect, test } from 'vitest';
import { normalizeRenderStyle, renderStyleMessage } from './render-style-settings.ts';

test.each([
  [null, { style: 'standard' }],
  [
    { style: ' CLEAN ', lighting: 'Rim', glow: 'yes', halo: false },
    { style: 'clean', lighting: 'rim' },
  ],
  [
    { style: 'ultrabright', lighting: 'neon', sparkles: false, gloss: true },
    { style: 'ultrabright', sparkles: false },
  ],
  [
    { style: 'constructor', outline: false },
    { style: 'standard', outline: false },
  ],
])('the helper hears only what differs from the style: %o', (stored, sent) => {
  expect(renderStyleMessage(normalizeRenderStyle(stored)).render_style).toEqual(sent);
});
