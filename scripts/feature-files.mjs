// `look` and `bench` find their work by listing a folder, so that a feature adds a file and edits none.
import { readdirSync } from 'node:fs';
import { join, parse } from 'node:path';

/** The names of the files in a folder beside this one, without their ending. @param {string} folder */
export function listFeatures(folder) {
  return readdirSync(join(import.meta.dirname, folder))
    .map((file) => parse(file).name)
    .sort();
}

/** Tells whether the command line asks for one of some names; without any it asks for all. @param {string[]} known */
export function readChoiceOrExit(known) {
  const wanted = process.argv.slice(2);
  const unknown = wanted.filter((name) => !known.includes(name));
  if (unknown.length > 0) {
    console.error(`Unknown: ${unknown.join(', ')}. There are: ${[...new Set(known)].join(', ')}.`);
    process.exit(1);
  }
  return (/** @type {string[]} */ ...names) =>
    wanted.length === 0 || names.some((name) => wanted.includes(name));
}
