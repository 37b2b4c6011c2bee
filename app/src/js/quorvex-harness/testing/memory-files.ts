/*
 * Keeps a file tree as a flat map from absolute path to content and answers file requests from it.
 * `answer` records a request, resolves its path against the request's own working folder, and then
 * reads or changes the map; failures are thrown as errors that name the path as it was asked for.
 * Folders are entries of their own, so the operations that create something check that the parent
 * is there. Whatever concerns a whole folder works by comparing the beginnings of paths.
 */
import type { HarnessDirEntry, HarnessFsResponseFrame } from '../../protocol/frames.ts';
import type { FileRequest } from '../interpreter/file-requests.ts';
import { parentOf, toSlash } from '../paths.ts';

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
      // The parents of a given file are created along with it, unlike in `write_file`, which
      // refuses a path whose folder doesn't exist.
      this.makeFolder(path.endsWith('/') ? absolute : parentOf(absolute));
      if (!path.endsWith('/')) this.nodes.set(absolute, content);
    }
  }

  /** All files below the working folder, by relative path and in order; directories end with a slash. */
  snapshot(): Record<string, string> {
    // The slash at the end leaves out the working folder itself and neighbours such as `/work2`.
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

  /** The fields of the helper's answer, or a failure with its message. */
  async answer(request: FileRequest): Promise<Partial<HarnessFsResponseFrame>> {
    const { operation, path } = request;
    // Recorded before any check, so requests that fail are listed too, with the path as it was
    // asked for.
    this.requests.push(`${operation} ${path}`);
    const absolute = this.resolve(request.workdir, path);
    const content = this.nodes.get(absolute);
    // These operations accept a path that doesn't exist. The ones in the second switch need an
    // entry, which the check between the two makes sure of.
    switch (request.operation) {
      case 'stat':
        // For an unknown path both flags are false and the size is 0. The size counts UTF-8 bytes,
        // not characters: `é` gives 2.
        return {
          exists: content !== undefined,
          is_dir: content === null,
          size: new TextEncoder().encode(content ?? '').length,
          path: absolute,
        };
      case 'write_file':
        if (content === null) throw new Error(`${path}: Is a directory`);
        // Both checks come before the map is changed, so a refused write leaves the old content.
        // Appending to a file that doesn't exist starts from empty text.
        this.checkParent(absolute, path);
        this.nodes.set(absolute, (request.append ? (content ?? '') : '') + request.content);
        return {};
      case 'mkdir':
        // With `recursive`, parents are created as needed and an existing folder is no error.
        if (!request.recursive) {
          if (content !== undefined) throw new Error(`${path}: File exists`);
          this.checkParent(absolute, path);
        }
        this.makeFolder(absolute);
        return {};
      case 'touch':
        this.checkParent(absolute, path);
        // No times are kept, so touching an existing entry changes nothing.
        if (content === undefined) this.nodes.set(absolute, '');
        return {};
    }
    if (content === undefined) throw new Error(`${path}: No such file or directory`);
    switch (request.operation) {
      case 'read_file':
        if (content === null) throw new Error(`${path}: Is a directory`);
        return { content };
      case 'list_dir':
        if (content !== null) throw new Error(`${path}: Not a directory`);
        return { entries: this.entriesOf(absolute) };
      case 'delete_path':
        // Even an empty directory needs `recursive`.
        if (content === null && !request.recursive) throw new Error(`${path}: Is a directory`);
        for (const inside of this.below(absolute)) this.nodes.delete(inside);
        this.nodes.delete(absolute);
        return {};
      case 'rename': {
        const target = this.resolve(request.workdir, request.target_path);
        // An existing file at the target is replaced, but a directory there is refused, even an
        // empty one.
        if (this.nodes.get(target) === null) throw new Error(`${request.target_path}: Is a directory`);
        this.checkParent(target, request.target_path);
        this.move(absolute, target);
        return {};
      }
    }
  }

  private checkParent(absolute: string, path: string): void {
    // Only a directory has null, so a parent that doesn't exist and one that is a file fail alike.
    if (this.nodes.get(parentOf(absolute)) !== null) throw new Error(`${path}: No such file or directory`);
  }

  private entriesOf(absolute: string): HarnessDirEntry[] {
    return this.below(absolute)
      .filter((inside) => parentOf(inside) === absolute)
      .sort()
      .map((inside) => ({
        name: inside.slice(inside.lastIndexOf('/') + 1),
        // Whole and with backslashes, as a helper may do on Windows.
        path: `C:${inside.replaceAll('/', '\\')}`,
        is_dir: this.nodes.get(inside) === null,
      }));
  }

  private move(from: string, to: string): void {
    // The list is complete before the first entry moves, so changing the map can't disturb the
    // loop. Each path keeps its tail: from `/work/a` to `/work/b`, `/work/a/x.lua` becomes
    // `/work/b/x.lua`.
    for (const old of [from, ...this.below(from)]) {
      const content = this.nodes.get(old);
      // Deleting comes before setting, because a rename to the same path would otherwise remove
      // the entry.
      this.nodes.delete(old);
      if (content !== undefined) this.nodes.set(to + old.slice(from.length), content);
    }
  }

  private below(absolute: string): string[] {
    // The added slash keeps `/work/ab` from counting as inside `/work/a`. The root already ends
    // with one; a second would match nothing.
    const base = absolute === '/' ? '/' : `${absolute}/`;
    return [...this.nodes.keys()].filter((path) => path !== absolute && path.startsWith(base));
  }

  private makeFolder(absolute: string): void {
    // The root is in the map from the start, which ends the recursion.
    if (this.nodes.has(absolute)) return;
    this.makeFolder(parentOf(absolute));
    this.nodes.set(absolute, null);
  }

  /**
   * From `/work`, `../tmp/./a` becomes `/tmp/a`, and `C:/work/a.lua` becomes `/work/a.lua`. An
   * empty path gives the working folder, and `..` at the root stays there, since `pop` on an empty
   * list does nothing.
   */
  private resolve(workdir: string, path: string): string {
    const segments: string[] = [];
    const [base, place = ''] = [workdir, path].map((text) => toSlash(text).replace(/^C:/, ''));
    for (const segment of (place.startsWith('/') ? place : `${base}/${place}`).split('/')) {
      if (segment === '..') segments.pop();
      else if (segment !== '' && segment !== '.') segments.push(segment);
    }
    return `/${segments.join('/')}`;
  }
}
