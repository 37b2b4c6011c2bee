/** Installs the Codex CLI: by the helper, or by the host where the helper is out of reach or has no such route. */
import type { SetupFlowApi, SetupRequestOptions, SetupResult } from '../../core/contracts/setup.ts';
import { lacksRoute, orUnreachable } from '../helper-setup.ts';
import { installCodexByHost } from './codex-update.ts';

const CODEX_INSTALL_STREAM_ATTEMPTS = 3;
const STREAM_CLOSED =
  'The local server connection closed before the Codex runtime finished installing. Please try again; downloaded data is kept.';

type Post = SetupFlowApi['postHelperSetup'];

/** Never rejects. */
export async function installCodexCli(post: Post, options: SetupRequestOptions): Promise<SetupResult> {
  const result = await installByHelper(post, options);
  // A request that was taken back looks like one to a helper out of reach.
  if (result.success || options.signal?.aborted) return result;
  const error = result.error || 'Codex CLI install failed';
  // A helper that has tried has the last word: two installers must never write the same program.
  return result.unreachable || lacksRoute(result) ? installCodexByHost(error) : { ...result, error };
}

/** A broken stream is asked for again, and the download goes on where it was. */
async function installByHelper(post: Post, options: SetupRequestOptions, attempt = 1): Promise<SetupResult> {
  const request = post('/setup/install-codex', undefined, { ...options, streamClosedError: STREAM_CLOSED });
  const result = await orUnreachable(request, 'Codex runtime install failed');
  const again = result.streamFailed && attempt < CODEX_INSTALL_STREAM_ATTEMPTS;
  return again ? installByHelper(post, options, attempt + 1) : result;
}
