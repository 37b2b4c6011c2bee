/** The script that runs in each page of a window before any script of its own. */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { ShimNames, ShimOptions } from './page/messages.ts';

/** Names that no page can guess. */
export function createShimNames(): ShimNames {
  const name = () => `host_${randomUUID().replaceAll('-', '')}`;
  return { toHost: name(), fromHost: name(), files: name() };
}

/** Sets up the shim and, in a window with a preload script, runs that in a scope where it finds what it asks for. */
export function composePageScript(shimPath: string, names: ShimNames, preload: string | undefined): string {
  const shim = readFileSync(shimPath, 'utf8');
  const { QUORVEX_SERVICES = '' } = process.env;
  // The preload only asks whether there is a key.
  const env = {
    QUORVEX_SERVICES,
    QUORVEX_DEV_ACCOUNT_KEY: process.env.QUORVEX_DEV_ACCOUNT_KEY ? 'given' : '',
  };
  const options: ShimOptions = { names, platform: process.platform, env };
  const preloadCode = preload ? readFileSync(preload, 'utf8') : '';
  return `(() => {
    if (window !== window.top) return void delete globalThis[${JSON.stringify(names.toHost)}];
    ${shim}
    const { electron, process } = shim.install(${JSON.stringify(options)});
    ((require, module, exports) => { ${preloadCode}
    })(() => electron, { exports: {} }, {});
  })()`;
}
