// The page's markup: joined from its partials, checked for its element ids, given its content security policy.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

const INCLUDE = /^([ \t]*)<!-- include ([\w./-]+) -->[ \t]*$/gm;

/**
 * Joins a file with the partials that it names in lines of the form `<!-- include name.html -->`.
 * @param {string} folder
 * @param {string} name
 * @param {string[]} within the files that include this one
 * @returns {Promise<string>}
 */
export async function joinMarkup(folder, name, within = []) {
  if (within.includes(name)) throw new Error(`Markup includes itself: ${[...within, name].join(' > ')}`);
  const text = await readFile(join(folder, name), 'utf8');
  const partials = await Promise.all(
    [...text.matchAll(INCLUDE)].map(([, , partial = '']) => joinMarkup(folder, partial, [...within, name])),
  );
  return text.replace(INCLUDE, () => (partials.shift() ?? '').trimEnd());
}

/** @param {string} source the module that lists the ids; every quoted kebab-case word in it is one */
export function readWantedIds(source) {
  const code = source.replace(/\/\*[\s\S]*?\*\/|\/\/.*$/gm, '');
  return [...code.matchAll(/'([a-z][a-z0-9-]*)'/g)].map(([, id = '']) => id);
}

/**
 * @param {string} markup
 * @param {string[]} wantedIds
 */
export function findIdProblems(markup, wantedIds) {
  /** @type {Map<string, number>} */
  const counts = new Map();
  for (const [, id = ''] of markup.replace(/<!--[\s\S]*?-->/g, '').matchAll(/\sid="([^"]*)"/g)) {
    counts.set(id, (counts.get(id) ?? 0) + 1);
  }
  return [
    ...[...counts]
      .filter(([, count]) => count > 1)
      .map(([id, count]) => `Element id "${id}" stands ${count} times in the markup.`),
    ...[...new Set(wantedIds)]
      .filter((id) => !counts.has(id))
      .map((id) => `Element id "${id}" is asked for by the code but missing in the markup.`),
  ];
}

/** @param {string} httpOrigin */
const socketOrigin = (httpOrigin) => httpOrigin.replace(/^http/, 'ws');

/**
 * The page's policy as a meta element. Styles come from the style sheet and through the style object of an element,
 * never from `style` attributes in markup.
 * @param {boolean} packaged
 * @param {import('../app/src/js/core/service-settings.ts').ServiceSettings} services
 */
export function contentSecurityPolicy(packaged, services) {
  const helper = `http://localhost:${services.helperPort}`;
  const sites = [services.prod, services.test].flatMap(({ site, siteFallback }) => [site, siteFallback]);
  const local = ['http://localhost:*', 'ws://localhost:*', 'http://127.0.0.1:*'];
  const reachable = packaged
    ? [helper, socketOrigin(helper), ...sites, services.githubApi, services.githubRaw, services.githubGistRaw]
    : local;
  const pictures = packaged ? [helper] : local;
  const media = packaged ? sites : local;
  const policy = {
    'default-src': ["'none'"],
    'script-src': ["'self'"],
    'style-src': ["'self'"],
    'font-src': ["'self'"],
    // Messages link to pictures from anywhere on the web, which a click shows.
    'img-src': ["'self'", 'data:', 'blob:', 'https:', ...pictures],
    'media-src': ["'self'", 'data:', 'blob:', ...media],
    'connect-src': ["'self'", 'data:', 'blob:', ...reachable],
    'base-uri': ["'none'"],
    'form-action': ["'none'"],
  };
  const text = Object.entries(policy)
    .map(([name, sources]) => `${name} ${sources.join(' ')}`)
    .join('; ');
  return `<meta http-equiv="Content-Security-Policy" content="${text}">`;
}
