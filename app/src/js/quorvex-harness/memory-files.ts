/*
 * Keeps a directory tree as one flat map from absolute path to content, where `null` marks a
 * folder, and offers it through the asynchronous `FileClient` interface. All clients share that
 * map and one request log; they differ only in the working folder. Each operation logs itself,
 * resolves its path to a normal form without dots or a final slash, and then reads or changes the
 * map. Errors arrive as rejected promises whose text starts with the path as the caller wrote it.
 */
import type { DirectoryEntry, FileClient, FileStat } from './command.ts';

/** A file system in memory that answers as the helper does; for tests and benchmarks. */
export class MemoryFiles {
  /** Absolute path to content; a directory has `null`. */
  private readonly nodes = new Map<string, string | null>([['/', null]]);
  /** Every operation that reached the files, such as `read_file a.txt`. */
  readonly requests: string[] = [];

  /** Keys are absolute or lie below `workdir`; a key that ends with a slash makes an empty directory. */
  constructor(
    files: Readonly<Record<string, string>> = {},
    private readonly workdir = '/work',
  ) {
    this.makeFolder(workdir);
    for (const [path, content] of Object.entries(files)) {
      const absolute = this.resolve(workdir, path);
      // `src/a.txt` makes `/work/src` first, since a file's parents need entries of their own to
      // be listed; `empty/` makes just the folder `/work/empty`.
      this.makeFolder(path.endsWith('/') ? absolute : parentOf(absolute));
      if (!path.endsWith('/')) this.nodes.set(absolute, content);
    }
  }

  /** All files below the working folder, by relative path and in order; directories end with a slash. */
  snapshot(): Record<string, string> {
    // The final slash keeps out the working folder itself and a sibling such as `/workshop` beside
    // `/work`.
    const base = `${this.workdir}/`;
    const found: Record<string, string> = {};
    for (const path of [...this.nodes.keys()].sort()) {
      const content = this.nodes.get(path);
      if (!path.startsWith(base) || content === undefined) continue;
      const name = path.slice(base.length);
      found[content === null ? `${name}/` : name] = content ?? '';
    }
    return found;
  }

  /** The files seen from a working folder, which is asked for at every operation. */
  client(workdir: () => string): FileClient {
    // Logs before anything is looked up, so an operation that fails is on record too, with its
    // path as given.
    const at = (operation: string, path: string): string => {
      this.requests.push(`${operation} ${path}`);
      return this.resolve(workdir(), path);
    };
    return {
      readFile: async (path) => this.contentOf(at('read_file', path), path),
      writeFile: async (path, content, append = false) => {
        const absolute = at('write_file', path);
        if (this.nodes.get(absolute) === null) throw new Error(`${path}: Is a directory`);
        // A missing parent gives `undefined` and a file as parent gives a string, so both are
        // refused: writing creates no folders.
        if (this.nodes.get(parentOf(absolute)) !== null)
          throw new Error(`${path}: No such file or directory`);
        this.nodes.set(absolute, append ? (this.nodes.get(absolute) ?? '') + content : content);
      },
      listDir: async (path) => this.entriesOf(at('list_dir', path), path),
      stat: async (path) => this.statOf(at('stat', path)),
      mkdir: async (path, recursive) => {
        const absolute = at('mkdir', path);
        if (!recursive && this.nodes.has(absolute)) throw new Error(`${path}: File exists`);
        if (!recursive && !this.nodes.has(parentOf(absolute)))
          throw new Error(`${path}: No such file or directory`);
        // With `recursive`, a folder that exists already is left as it is and no error is raised.
        this.makeFolder(absolute);
      },
      deletePath: async (path, recursive) => {
        const absolute = at('delete_path', path);
        const content = this.nodes.get(absolute);
        if (content === undefined) throw new Error(`${path}: No such file or directory`);
        if (content === null && !recursive) throw new Error(`${path}: Is a directory`);
        // `below` returns a new array, so the map can shrink during the loop.
        for (const inside of this.below(absolute)) this.nodes.delete(inside);
        this.nodes.delete(absolute);
      },
      rename: async (path, targetPath) => {
        const from = at('rename', path);
        const to = this.resolve(workdir(), targetPath);
        if (!this.nodes.has(from)) throw new Error(`${path}: No such file or directory`);
        // Every entry under a folder has to move with it, since each holds its full path: from
        // `/work/a` to `/work/b`, `/work/a/x` keeps its tail `/x` and becomes `/work/b/x`.
        for (const old of [from, ...this.below(from)]) {
          this.nodes.set(to + old.slice(from.length), this.nodes.get(old) ?? null);
          this.nodes.delete(old);
        }
      },
      touch: async (path) => {
        const absolute = at('touch', path);
        if (!this.nodes.has(absolute)) this.nodes.set(absolute, '');
      },
    };
  }

  private contentOf(absolute: string, path: string): string {
    const content = this.nodes.get(absolute);
    if (content === undefined) throw new Error(`${path}: No such file or directory`);
    if (content === null) throw new Error(`${path}: Is a directory`);
    return content;
  }

  private entriesOf(absolute: string, path: string): DirectoryEntry[] {
    if (this.nodes.get(absolute) !== null) throw new Error(`${path}: Not a directory`);
    // `below` yields all depths; comparing the parent leaves the direct children.
    return this.below(absolute)
      .filter((inside) => parentOf(inside) === absolute)
      .sort()
      .map((inside) => {
        const name = inside.slice(inside.lastIndexOf('/') + 1);
        return { name, path: `${path}/${name}`, isDirectory: this.nodes.get(inside) === null };
      });
  }

  /**
   * A missing path is an answer here, not an error: `exists` is false and the size 0. Sizes count
   * UTF-8 bytes, so `é` has 2.
   */
  private statOf(absolute: string): FileStat {
    const content = this.nodes.get(absolute);
    return {
      exists: content !== undefined,
      isDirectory: content === null,
      size: new TextEncoder().encode(content ?? '').length,
      path: absolute,
    };
  }

  private below(absolute: string): string[] {
    // The root already ends with a slash; a second one would match no key.
    const base = absolute === '/' ? '/' : `${absolute}/`;
    return [...this.nodes.keys()].filter((path) => path !== absolute && path.startsWith(base));
  }

  private makeFolder(absolute: string): void {
    // Ends the recursion, at the latest at `/`, which the map holds from the start.
    if (this.nodes.has(absolute)) return;
    this.makeFolder(parentOf(absolute));
    this.nodes.set(absolute, null);
  }

  private resolve(workdir: string, path: string): string {
    const segments: string[] = [];
    for (const segment of (path.startsWith('/') ? path : `${workdir}/${path}`).split('/')) {
      // At the root there is nothing to pop, so `/../a` becomes `/a`, while `src/../b` from
      // `/work` becomes `/work/b`.
      if (segment === '..') segments.pop();
      else if (segment !== '' && segment !== '.') segments.push(segment);
    }
    return `/${segments.join('/')}`;
  }
}

function parentOf(absolute: string): string {
  // For `/a` the slice is empty, which stands for the root.
  return absolute.slice(0, absolute.lastIndexOf('/')) || '/';
}
