// Draws the icons of static markup: `<svg data-icon="plus" class="i-14"></svg>` by its Lucide name,
// `<svg data-mark="discord"></svg>` by its brand.
import { icons } from 'lucide';
import { siDiscord } from 'simple-icons';

const MARKS = { discord: siDiscord };

/** @param {string} name kebab case, as in the icon list of the page */
const exportName = (name) => name.replace(/(^|-)([a-z0-9])/g, (_, _dash, letter) => letter.toUpperCase());

/** @param {string} name */
function iconShapes(name) {
  const shapes = /** @type {Record<string, import('lucide').IconNode | undefined>} */ (icons)[
    exportName(name)
  ];
  if (!shapes) throw new Error(`The markup asks for an unknown icon: ${name}`);
  return shapes
    .map(([tag, attributes]) => {
      const written = Object.entries(attributes).map(([attribute, value]) => ` ${attribute}="${value}"`);
      return `<${tag}${written.join('')}/>`;
    })
    .join('');
}

/** @param {string} name */
function markShapes(name) {
  const mark = /** @type {Record<string, { path: string } | undefined>} */ (MARKS)[name];
  if (!mark) throw new Error(`The markup asks for an unknown mark: ${name}`);
  return `<path fill="currentColor" d="${mark.path}"/>`;
}

/** @param {string} markup */
export function drawIcons(markup) {
  return markup.replace(
    /<svg data-(icon|mark)="([^"]+)"(?: class="([^"]*)")?><\/svg>/g,
    (_, kind, name, extra = '') => {
      const shapes = kind === 'icon' ? iconShapes(name) : markShapes(name);
      const classes = `${kind === 'icon' ? 'i' : 'mark'} ${extra}`.trim();
      return `<svg class="${classes}" viewBox="0 0 24 24" aria-hidden="true">${shapes}</svg>`;
    },
  );
}
