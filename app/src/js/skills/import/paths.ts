/** Paths inside a chosen folder, an archive or a repository. */

export const withSlashes = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

export const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

/** Empty for a file at the top. */
export const folderOf = (path: string): string => path.slice(0, Math.max(path.lastIndexOf('/'), 0));

export const depthOf = (path: string): number => path.split('/').length;

export const encodePath = (path: string): string => path.split('/').map(encodeURIComponent).join('/');

/** What tools leave in a folder. It is neither read nor reported. */
export function isJunkPath(path: string): boolean {
  return /(^|\/)((__MACOSX|\.git|node_modules)(\/|$)|\.DS_Store$)/.test(withSlashes(path));
}

/** Null for a text with a broken escape. */
export function percentDecoded(text: string): string | null {
  if (!text.includes('%')) return text;
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
