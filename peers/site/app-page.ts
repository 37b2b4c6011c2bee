/** The app origin: the built page and the files beside it. */
import { readFile, realpath } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { failure, type Routes } from '../shared/http.ts';

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

export function appPageRoutes(pageFolder: string | null): Routes {
  async function serveFile(name: string) {
    if (!pageFolder) return failure(404, 'The page has not been built.');
    const folder = await realpath(pageFolder).catch(() => '');
    const path = await realpath(join(pageFolder, name)).catch(() => '');
    if (!folder || !path.startsWith(folder + sep)) return failure(404, 'Not found');
    const headers = {
      'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
      'Cache-Control': 'no-cache',
    };
    return { status: 200, headers, body: await readFile(path) };
  }
  return {
    'GET /': () => serveFile('index.html'),
    'GET /*path': ({ params }) => serveFile(params.path ?? ''),
  };
}
