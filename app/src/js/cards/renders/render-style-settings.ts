/** The default look of the item icons that the agent renders. The helper is told only what differs from the style. */
import { asRecord } from '../../core/outside-values.ts';
import { getJSON, KEYS, set } from '../../core/storage.ts';
import type { RenderStyle as RenderStyleOverrides, SetRenderStyleFrame } from '../../protocol/frames.ts';

/**
 * These names are at once keys of the stored style, fields of the frame and parts of the checkbox
 * ids in the settings panel, so a change here reaches all three.
 */
export const RENDER_STYLE_TOGGLES = Object.freeze(['outline', 'halo', 'sparkles', 'glow', 'gloss'] as const);

/** The empty text keeps the style's own lighting. */
export const RENDER_STYLE_LIGHTINGS = Object.freeze([
  '',
  'bright',
  'pristine',
  'studio',
  'soft',
  'rim',
  'flat',
] as const);

/** Must agree with the helper's own table: it fills in what the frame leaves out. */
export const RENDER_STYLE_PRESETS = Object.freeze({
  standard: { label: 'Standard', effects: true },
  ultrabright: { label: 'Ultrabright', effects: true },
  clean: { label: 'Clean', effects: false },
});

export const DEFAULT_RENDER_STYLE = 'standard';

type RenderStyleName = keyof typeof RENDER_STYLE_PRESETS;

export type RenderStyle = Record<(typeof RENDER_STYLE_TOGGLES)[number], boolean> & {
  style: RenderStyleName;
  lighting: (typeof RENDER_STYLE_LIGHTINGS)[number];
};

/**
 * ' CLEAN ' becomes 'clean'; anything but a string becomes null, which matches no style and no
 * lighting.
 */
function plain(value: unknown): string | null {
  return typeof value === 'string' ? value.trim().toLowerCase() : null;
}

/**
 * Object.hasOwn keeps inherited names out: with `in`, 'constructor' would pass as a style.
 */
function isStyleName(name: string | null): name is RenderStyleName {
  return name !== null && Object.hasOwn(RENDER_STYLE_PRESETS, name);
}

/**
 * Returns a new object at each call, which normalizeRenderStyle relies on when it writes into the
 * result.
 */
export function presetRenderStyle(name: string | null): RenderStyle {
  const style = isStyleName(name) ? name : DEFAULT_RENDER_STYLE;
  const { effects } = RENDER_STYLE_PRESETS[style];
  return {
    style,
    lighting: '',
    outline: effects,
    halo: effects,
    sparkles: effects,
    glow: effects,
    gloss: effects,
  };
}

/**
 * Starts from the preset and lays over it what is valid. An unknown lighting falls back to the
 * style's own, and a toggle counts only as a real boolean: 'yes' for `glow` leaves the preset's
 * value.
 */
export function normalizeRenderStyle(value: unknown): RenderStyle {
  const stored = asRecord(value);
  const style = presetRenderStyle(plain(stored.style));
  const lighting = plain(stored.lighting);
  style.lighting = RENDER_STYLE_LIGHTINGS.find((known) => known === lighting) ?? '';
  for (const toggle of RENDER_STYLE_TOGGLES) {
    const chosen = stored[toggle];
    if (typeof chosen === 'boolean') style[toggle] = chosen;
  }
  return style;
}

export function loadRenderStyle(): RenderStyle {
  return normalizeRenderStyle(getJSON(KEYS.renderStyle, null));
}

/**
 * Stores the complete style, not just the differences, and returns what was stored.
 */
export function saveRenderStyle(value: unknown): RenderStyle {
  const style = normalizeRenderStyle(value);
  set(KEYS.renderStyle, JSON.stringify(style));
  return style;
}

/**
 * An empty result means the untouched preset. For 'ultrabright' with `sparkles` off and `gloss` on
 * it is { sparkles: false }, since `gloss` is on there anyway.
 */
export function renderStyleOverrides(value: RenderStyle): Omit<RenderStyleOverrides, 'style'> {
  const preset = presetRenderStyle(value.style);
  const overrides: Omit<RenderStyleOverrides, 'style'> = {};
  if (value.lighting) overrides.lighting = value.lighting;
  for (const toggle of RENDER_STYLE_TOGGLES) {
    if (value[toggle] !== preset[toggle]) overrides[toggle] = value[toggle];
  }
  return overrides;
}

/**
 * The style's name is sent even when nothing differs, because the helper needs it to fill in the
 * rest.
 */
export function renderStyleMessage(value: RenderStyle): SetRenderStyleFrame {
  return {
    type: 'set_render_style',
    render_style: { style: value.style, ...renderStyleOverrides(value) },
  };
}
