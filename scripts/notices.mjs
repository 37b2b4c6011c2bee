// The licences of everything in a packaged application that others have written: the bundles carry no such comments.
import { readdir, readFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';

const ROOT = resolve(import.meta.dirname, '..');
const FONTS = join(ROOT, 'app', 'assets', 'fonts');
/** Licences of code that lies inside a package, whose own licence file doesn't name it. */
const WITHIN_PACKAGES = join(ROOT, 'packaging', 'notices');

const LICENSE_FILE = /^(licen[cs]e|copying|notice)/i;

/** @typedef {{ name: string, text: string }} Notice */

/** @param {string} folder @returns {Promise<Notice>} */
async function noticeOfPackage(folder) {
  const { name, version } = JSON.parse(await readFile(join(ROOT, folder, 'package.json'), 'utf8'));
  const files = (await readdir(join(ROOT, folder))).filter((file) => LICENSE_FILE.test(file)).sort();
  if (files.length === 0) throw new Error(`${name} is part of the application and has no licence file`);
  const texts = await Promise.all(files.map((file) => readFile(join(ROOT, folder, file), 'utf8')));
  return { name: `${name} ${version}`, text: texts.join('\n') };
}

/**
 * Reads notices from files that are named after what they are the licence of.
 * @param {string} folder
 * @param {string} ending
 */
async function noticesIn(folder, ending) {
  const files = (await readdir(folder)).filter((name) => name.endsWith(ending)).sort();
  return Promise.all(
    files.map(async (file) => ({
      name: basename(file, ending),
      text: await readFile(join(folder, file), 'utf8'),
    })),
  );
}

/**
 * One text with all of them.
 * @param {Iterable<string>} sources paths of the files that went into the bundles
 */
export async function composeNotices(sources) {
  const packages = new Set(
    [...sources].flatMap((path) => /^.*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(path)?.[0] ?? []),
  );
  const notices = [
    ...(await Promise.all([...packages].sort().map(noticeOfPackage))),
    ...(await noticesIn(WITHIN_PACKAGES, '.txt')),
    ...(await noticesIn(FONTS, '-LICENSE.txt')),
  ];
  const rule = '-'.repeat(80);
  const sections = notices.map(({ name, text }) => `${rule}\n${name}\n${rule}\n\n${text.trim()}\n`);
  return ['Quorvex Studio contains work of others, under the following licences.\n', ...sections].join('\n');
}
