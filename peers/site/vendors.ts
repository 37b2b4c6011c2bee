/** The makers of both agent CLIs, as far as an install asks them. What they hand out are our stand-ins. */
import { createHash } from 'node:crypto';
import { CLAUDE_STUB, CLAUDE_VERSION } from '../shared/cli-stubs.ts';
import { failure, json, type Routes, text } from '../shared/http.ts';

export const CLAUDE_RELEASES = '/claude-code-releases';

const PLATFORMS = ['win32', 'darwin', 'linux'].flatMap((system) => [`${system}-x64`, `${system}-arm64`]);

export function claudeRoutes(origin: () => string): Routes {
  const checksum = createHash('sha256').update(CLAUDE_STUB).digest('hex');
  const program = { status: 200, headers: { 'Content-Type': 'application/octet-stream' }, body: CLAUDE_STUB };
  return {
    'GET /install.ps1': () => text(`$GCS_BUCKET = "${origin()}${CLAUDE_RELEASES}"\n`),
    [`GET ${CLAUDE_RELEASES}/latest`]: () => text(CLAUDE_VERSION),
    [`GET ${CLAUDE_RELEASES}/:version/manifest.json`]: () =>
      json({ platforms: Object.fromEntries(PLATFORMS.map((platform) => [platform, { checksum }])) }),
    [`GET ${CLAUDE_RELEASES}/:version/:platform/:file`]: ({ params }) =>
      PLATFORMS.includes(params.platform ?? '') ? program : failure(404, 'No such build'),
  };
}
