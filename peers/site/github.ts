/** GitHub, as far as the application asks it: the release of the Codex CLI, and repositories and gists with skills. */
import { createHash } from 'node:crypto';
import { CODE_MODE_HOST_STUB, CODEX_STUB, CODEX_VERSION, codexAssets } from '../shared/cli-stubs.ts';
import { failure, json, type Routes, text } from '../shared/http.ts';
import { archiveOf } from './archive.ts';

const COMMIT = '4f1c9a7e0b6d25838ac41f7730e59bd2c86a1e94';
const REPOSITORY = 'quorvex-samples/skills';
const GIST = '9a7c1f0e2b6d43855cf0e1a2b3c4d5e6';

const FILES: Readonly<Record<string, string>> = {
  'README.md': '# Skills\n\nTwo skills to try the import with.\n',
  'tycoon-balance/SKILL.md':
    '---\nname: tycoon-balance\ndescription: Keeps prices and income of a tycoon in step.\n---\n\n# Balance\n\nDouble the price when income grows by half. See [the table](prices.md).\n',
  'tycoon-balance/prices.md': '# Prices\n\n| Tier | Price |\n|---|---|\n| 1 | 50 |\n| 2 | 120 |\n',
  'obby-pacing/SKILL.md':
    '---\nname: obby-pacing\ndescription: Spreads easy and hard jumps over an obby.\n---\n\n# Pacing\n\nAfter two hard jumps comes a rest.\n',
};

function treeOf(files: Readonly<Record<string, string>>) {
  const folders = new Set(
    Object.keys(files).flatMap((path) => (path.includes('/') ? [path.split('/')[0]] : [])),
  );
  return [
    ...[...folders].map((path) => ({ path, type: 'tree' })),
    ...Object.entries(files).map(([path, content]) => ({
      path,
      type: 'blob',
      size: Buffer.byteLength(content),
    })),
  ];
}

export function githubRoutes(origin: () => string, rawOrigin: () => string): Routes {
  const scripts = [CODEX_STUB, CODE_MODE_HOST_STUB];
  const downloads = new Map(
    codexAssets().map((name, index) => {
      const script = scripts[index] ?? '';
      const packed = name.endsWith('.tar.gz')
        ? archiveOf(name.slice(0, -'.tar.gz'.length), script)
        : Buffer.from(script);
      return [name, packed];
    }),
  );
  const isKnown = (params: Readonly<Record<string, string>>) =>
    `${params.owner}/${params.repo}` === REPOSITORY;

  return {
    'GET /repos/openai/codex/releases/latest': () =>
      json({
        tag_name: CODEX_VERSION,
        assets: [...downloads].map(([name, bytes]) => ({
          name,
          browser_download_url: `${origin()}/downloads/${name}`,
          digest: `sha256:${createHash('sha256').update(bytes).digest('hex')}`,
        })),
      }),
    'GET /downloads/:name': ({ params }) => {
      const body = downloads.get(params.name ?? '');
      if (!body) return failure(404, 'Not Found');
      return { status: 200, headers: { 'Content-Type': 'application/octet-stream' }, body };
    },
    'GET /repos/:owner/:repo/commits/*ref': ({ params }) =>
      isKnown(params) && ['HEAD', 'main', COMMIT].includes(params.ref ?? '')
        ? text(COMMIT)
        : failure(404, 'Not Found'),
    'GET /repos/:owner/:repo/git/trees/:sha': ({ params }) =>
      isKnown(params) && params.sha === COMMIT
        ? json({ tree: treeOf(FILES), truncated: false })
        : failure(404, 'Not Found'),
    'GET /gists/:id': ({ params }) => {
      const content = FILES['obby-pacing/SKILL.md'] ?? '';
      const file = {
        filename: 'SKILL.md',
        size: Buffer.byteLength(content),
        truncated: false,
        content,
        raw_url: `${rawOrigin()}/${REPOSITORY}/${COMMIT}/obby-pacing/SKILL.md`,
      };
      return params.id === GIST
        ? json({ description: 'A skill', files: { 'SKILL.md': file }, history: [{ version: COMMIT }] })
        : failure(404, 'Not Found');
    },
  };
}

export function githubRawRoutes(): Routes {
  return {
    'GET /:owner/:repo/:sha/*path': ({ params }) => {
      const known = `${params.owner}/${params.repo}` === REPOSITORY && params.sha === COMMIT;
      const content = known ? FILES[params.path ?? ''] : undefined;
      return content === undefined ? failure(404, 'Not Found') : text(content);
    },
  };
}
