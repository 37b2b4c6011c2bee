// Draws the icons of static markup: `<svg data-icon="plus" class="i-14"></svg>`, by their Lucide names.
// Only the files of the icons in use are read: the set is large.
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

const ICONS = resolve(import.meta.dirname, '..', 'node_modules', 'lucide', 'dist', 'esm');
const PLACEHOLDER = /<svg data-icon="([\w-]+)"(?: class="([^"]*)")?><\/svg>/g;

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

/** @param {string} markup */
export async function drawIcons(markup) {
  const index = await readFile(join(ICONS, 'iconsAndAliases.mjs'), 'utf8');
  const drawn = await Promise.all(
    [...markup.matchAll(PLACEHOLDER)].map(async ([, name = '', extraClasses = '']) => {
      const classes = `i ${extraClasses}`.trim();
      return `<svg class="${classes}" viewBox="0 0 24 24" aria-hidden="true">${await iconShapes(index, name)}</svg>`;
    }),
  );
  return markup.replace(PLACEHOLDER, () => drawn.shift() ?? '');
}
