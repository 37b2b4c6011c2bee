/**
 * The files that the agent's command lines may touch: the game's folder, and a private folder that stands for `/tmp`.
 * Links are resolved before anything is opened, so none leads out.
 */
import {
  appendFile,
  lstat,
  mkdir,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { HarnessFsOperation, HarnessFsResults } from '../../app/src/js/protocol/frames.ts';
import { asText, errorCode, errorMessage, type Fields } from '../shared/values.ts';

/**
 * A class of its own, so that `run` can tell a path out of reach from other failures and let
 * `stat` answer that nothing is there.
 */
class OutsideWorkspace extends Error {
  constructor() {
    super('The path lies outside the workspace.');
  }
}

interface Place {
  /** The path as the agent names it, absolute. */
  shown: string;
  /** Where the path lies on disk. */
  real: string;
  /**
   * True for the game's folder or the temporary one itself, which may be neither deleted nor
   * renamed.
   */
  isRoot: boolean;
}

type Operations = {
  [Operation in HarnessFsOperation]: (place: Place, fields: Fields) => Promise<HarnessFsResults[Operation]>;
};

/**
 * Compares the text of the paths only, so links must be resolved beforehand where they matter.
 * From `/g`, the path `/g/a` gives `a` and is below; `/h` gives `../h` and is not. A file named
 * `..a` stays inside, because only `..` as a whole part leads up. On Windows the way to another
 * drive is absolute.
 */
function isBelow(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

/** The real path, also of what doesn't exist yet. A link that leads nowhere is refused: writing would create its target. */
async function realPathOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    // Only a missing path may be pieced together below; a circle of links or a denied folder stays
    // an error.
    if (errorCode(error) !== 'ENOENT') throw error;
    const link = await lstat(path).catch(() => null);
    // `lstat` looks at the link itself: if it finds something where `realpath` found nothing, the
    // link dangles. A path that is its own parent is the top of the disk, where the recursion has
    // to end.
    if (link || dirname(path) === path) throw new OutsideWorkspace();
    // With only `scripts` present, `scripts/new/x` climbs two levels, then puts `new` and `x` back
    // onto the real path of `scripts`.
    return join(await realPathOf(dirname(path)), basename(path));
  }
}

function textOnly(text: string): string {
  // With the `u` flag a complete pair counts as one character, so this finds only lone halves,
  // which Node would silently write as U+FFFD.
  if (/\p{Surrogate}/u.test(text)) throw new Error('The content is no valid text.');
  return text;
}

export class Workspace {
  readonly #game: string;
  readonly #temporary: string;

  /** The game's folder and the temporary one must exist. */
  constructor(game: string, temporary: string) {
    this.#game = resolve(game);
    this.#temporary = resolve(temporary);
  }

  /** Runs one operation of a `quorvex_harness_fs_request`; what it throws is the frame's `error`. */
  async run(fields: Fields): Promise<Fields> {
    const path = asText(fields.path);
    if (path === '') throw new Error('No such file or directory');
    const operation = asText(fields.operation);
    if (!isOperation(operation)) throw new Error('Unknown file operation');
    try {
      // Moving or deleting a link means the link itself.
      const keepsLink = operation === 'delete_path' || operation === 'rename';
      const place = await this.#locate(asText(fields.workdir), path, keepsLink);
      return { ...(await this.#operations[operation](place, fields)) };
    } catch (error) {
      // ENOTDIR comes from a path that goes on behind a file, such as `a.luau/x`.
      const nowhere =
        error instanceof OutsideWorkspace || errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR';
      if (operation === 'stat' && nowhere) {
        return { exists: false, is_dir: false, size: 0, path: resolve(asText(fields.workdir) || '/', path) };
      }
      throw new Error(plainMessage(error));
    }
  }

  async #locate(workdir: string, path: string, keepsLink: boolean): Promise<Place> {
    // An absolute path replaces the working folder; `..` is worked out here, before any
    // comparison.
    const shown = resolve(workdir || this.#game, path);
    // The game is tried first, so a game that itself lies below `/tmp` is not mistaken for the
    // temporary folder.
    const inGame = isBelow(this.#game, shown);
    if (!inGame && !isBelow('/tmp', shown)) throw new OutsideWorkspace();
    const root = inGame ? this.#game : this.#temporary;
    // `/tmp/a/b` becomes `a/b` below the private folder.
    const wanted = inGame ? shown : join(this.#temporary, relative('/tmp', shown));
    const isRoot = wanted === root;
    // For a link to be deleted or renamed, only its parent is resolved and its own name is put
    // back. A root is resolved in full, because it may itself be a link and must still pass the
    // check below.
    const real =
      keepsLink && !isRoot
        ? join(await realPathOf(dirname(wanted)), basename(wanted))
        : await realPathOf(wanted);
    // Compares with the real root: on macOS, for example, `/tmp` is itself a link, and its plain
    // name would match no resolved path.
    if (!isBelow(await realpath(root), real)) throw new OutsideWorkspace();
    return { shown, real, isRoot };
  }

  /**
   * The operations open `real`, which `#locate` has checked; `shown` serves only for answers.
   */
  readonly #operations: Operations = {
    read_file: async ({ real }) => {
      const bytes = await readFile(real);
      try {
        // `fatal` makes wrong bytes an error instead of replacing them, which would spoil the file
        // once it is written back. `ignoreBOM` keeps a byte order mark in the text, so that it too
        // survives.
        return { content: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes) };
      } catch {
        throw new Error('The file is no UTF-8 text.');
      }
    },
    write_file: async ({ real }, { content, append }) => {
      const text = textOnly(asText(content));
      await (append === true ? appendFile(real, text) : writeFile(real, text));
      return {};
    },
    list_dir: async ({ real }, fields) => {
      const entries = await readdir(real, { withFileTypes: true });
      // The entries carry the folder as the agent wrote it: `scripts/` gives `scripts/a.luau`.
      const folder = asText(fields.path).replace(/\/+$/, '');
      const found = await Promise.all(
        entries.map(async (entry) => ({
          name: entry.name,
          path: `${folder}/${entry.name}`,
          is_dir: entry.isSymbolicLink()
            ? await this.#leadsToFolder(join(real, entry.name))
            : entry.isDirectory(),
        })),
      );
      return { entries: found.sort((a, b) => (a.name < b.name ? -1 : 1)) };
    },
    stat: async ({ real, shown }) => {
      const found = await stat(real);
      return { exists: true, is_dir: found.isDirectory(), size: found.size, path: shown };
    },
    mkdir: async ({ real }, { recursive }) => {
      await mkdir(real, { recursive: recursive === true });
      return {};
    },
    delete_path: async ({ real, isRoot }, { recursive }) => {
      if (isRoot) throw new Error('The workspace itself stays.');
      // `lstat` doesn't follow a link, so a link to a folder can go without `recursive`, and its
      // target stays.
      if ((await lstat(real)).isDirectory() && recursive !== true) throw new Error('Is a directory');
      await rm(real, { recursive: true });
      return {};
    },
    rename: async ({ real, isRoot }, fields) => {
      const target = asText(fields.target_path);
      if (target === '') throw new Error('No such file or directory');
      // The target is located like the source, without following a link in its last part, so the
      // rename can't land behind that link.
      const place = await this.#locate(asText(fields.workdir), target, true);
      if (isRoot || place.isRoot) throw new Error('The workspace itself stays.');
      await rename(real, place.real);
      return {};
    },
    touch: async ({ real }) => {
      // Creates a missing file and leaves the content of a present one alone; the times are then
      // set separately, as appending nothing need not change them.
      await appendFile(real, '');
      const now = new Date();
      await utimes(real, now, now);
      return {};
    },
  };

  /** A link out of the workspace is no folder for the agent. */
  async #leadsToFolder(link: string): Promise<boolean> {
    const target = await realpath(link).catch(() => null);
    if (!target) return false;
    const roots = await Promise.all([realpath(this.#game), realpath(this.#temporary)]);
    return roots.some((root) => isBelow(root, target)) && (await stat(target)).isDirectory();
  }
}

/**
 * Types are gone at run time, so a new operation must be named here too, or `run` refuses it. The
 * list also keeps inherited names such as `constructor` away from the lookup in `#operations`.
 */
const OPERATIONS: readonly HarnessFsOperation[] = [
  'read_file',
  'write_file',
  'list_dir',
  'stat',
  'mkdir',
  'delete_path',
  'rename',
  'touch',
];

function isOperation(name: string): name is HarnessFsOperation {
  return OPERATIONS.some((operation) => operation === name);
}

/** Without the call and the real path that Node adds, which the agent would print. */
function plainMessage(error: unknown): string {
  const known: Record<string, string> = {
    ENOENT: 'No such file or directory',
    ENOTDIR: 'Not a directory',
    EISDIR: 'Is a directory',
    EEXIST: 'File exists',
    ENOTEMPTY: 'Directory not empty',
    EACCES: 'Permission denied',
  };
  // An error without a listed code, such as those thrown above, keeps its own message.
  return known[errorCode(error)] ?? errorMessage(error);
}
