// Draws the icons of static markup: `<svg data-icon="plus" class="i-14"></svg>` by its Lucide name,
// `<svg data-mark="discord"></svg>` by its brand. Only the files of the icons in use are read: the sets are large.
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

const PACKAGES = resolve(import.meta.dirname, '..', 'node_modules');
const ICONS = join(PACKAGES, 'lucide', 'dist', 'esm');
const PLACEHOLDER = /<svg data-(icon|mark)="([\w-]+)"(?: class="([^"]*)")?><\/svg>/g;

/** @typedef {[tag: string, attributes: Record<string, string | number>][]} Shapes */

/** @param {string} name kebab case, as in the icon list of the page */
const exportName = (name) => name.replace(/(^|-)([a-z0-9])/g, (_, _dash, letter) => letter.toUpperCase());

/** The file of an icon, which may have several names. @param {string} index @param {string} name */
function findIconFile(index, name) {
  const line = new RegExp(`^export \\{.* as ${exportName(name)}\\b.*'(.*)'`, 'm').exec(index);
  if (!line?.[1]) throw new Error(`The markup asks for an unknown icon: ${name}`);
  return join(ICONS, line[1]);
}

/** @param {string} index @param {string} name */
async function iconShapes(index, name) {
  const file = findIconFile(index, name);
  /** @type {{ default: Shapes }} */
  const { default: shapes } = await import(pathToFileURL(file).href);
  return shapes
    .map(([tag, attributes]) => {
      const written = Object.entries(attributes).map(([attribute, value]) => ` ${attribute}="${value}"`);
      return `<${tag}${written.join('')}/>`;
    })
    .join('');
}

/** @param {string} name */
async function markShapes(name) {
  const svg = await readFile(join(PACKAGES, 'simple-icons', 'icons', `${name}.svg`), 'utf8');
  const [, path = ''] = / d="([^"]+)"/.exec(svg) ?? [];
  return `<path fill="currentColor" d="${path}"/>`;
}

/** @param {string} index @param {string} kind @param {string} name @param {string} extraClasses */
async function draw(index, kind, name, extraClasses) {
  const shapes = await (kind === 'icon' ? iconShapes(index, name) : markShapes(name));
  const classes = `${kind === 'icon' ? 'i' : 'mark'} ${extraClasses}`.trim();
  return `<svg class="${classes}" viewBox="0 0 24 24" aria-hidden="true">${shapes}</svg>`;
}

/** @param {string} markup */
export async function drawIcons(markup) {
  const index = await readFile(join(ICONS, 'iconsAndAliases.mjs'), 'utf8');
  const drawn = await Promise.all(
    [...markup.matchAll(PLACEHOLDER)].map(([, kind = '', name = '', extra]) =>
      draw(index, kind, name, extra ?? ''),
    ),
  );
  return markup.replace(PLACEHOLDER, () => drawn.shift() ?? '');
}
