/** Every install of the Studio plugin: by the host, and by the helper where the host fails. */
import { PLUGIN_BOOTSTRAP_STATE_FILE } from '../../core/bridge.ts';
import type { SetupFlowApi, SetupResult } from '../../core/contracts/setup.ts';
import { errorMessageOr } from '../../core/errors.ts';
import { isRecord } from '../../core/outside-values.ts';
import { type OfferedBridge, shellBridge } from '../../core/platform.ts';
import { withTimeout } from '../../core/with-timeout.ts';

/** The plugin is one small file. A helper that hangs over it would keep the key's file and the button for good. */
const HELPER_INSTALL_LIMIT_MS = 2 * 60_000;

export interface PluginInstallOutcome extends SetupResult {
  installer: 'shell' | 'helper-fallback' | 'failed';
}

/**
 * An empty path means that there is no folder to keep the key in: one caller then writes nothing
 * and the other deletes nothing.
 */
async function bootstrapPath(bridge: OfferedBridge | undefined): Promise<string> {
  const folder = await bridge?.getUserDataPath?.();
  return folder ? `${folder}/${PLUGIN_BOOTSTRAP_STATE_FILE}` : '';
}

/** True when the installer will find the key. */
export async function persistPluginBootstrapKey(accountKey: string): Promise<boolean> {
  const apiKey = accountKey.trim();
  const bridge = shellBridge();
  // A blank key ends here as an empty text, before the host is asked for its folder.
  const path = apiKey && (await bootstrapPath(bridge));
  if (!path) return false;
  const written = await bridge?.writeFile?.(path, JSON.stringify({ apiKey }, null, 2));
  return written?.success === true;
}

/** Never rejects. */
export async function installPluginWithHelperFallback(
  post: SetupFlowApi['postHelperSetup'],
): Promise<PluginInstallOutcome> {
  const bridge = shellBridge();
  try {
    // Without a bridge the call gives undefined, which attempt turns into a failure with the text
    // below, so the helper still gets its turn.
    const shell = await attempt(
      async () => bridge?.installPlugin?.(),
      'Shell installer returned an unsuccessful result',
    );
    if (shell.success) return { ...shell, installer: 'shell' };
    console.warn('[plugin] The host could not install the plugin; trying the helper:', shell.error);
    // A helper call that gives null or undefined is replaced by a plain string, and attempt
    // reports a plain string as the reason of the failure.
    const helper = await attempt(
      async () =>
        (await withTimeout(post('/setup/install-plugin'), HELPER_INSTALL_LIMIT_MS)) ?? 'No answer in time',
      'Helper fallback installer returned an unsuccessful result',
    );
    if (helper.success) return { ...helper, installer: 'helper-fallback' };
    const error = `Shell install failed: ${shell.error}. Helper fallback failed: ${helper.error}`;
    return { success: false, installer: 'failed', error };
  } finally {
    // The key file has to outlive both installers, since either may run while it is needed. Here
    // it goes on every way out, and the caller gets the outcome only once the deletion is over.
    await removeBootstrapFile();
  }
}

/**
 * Turns whatever an installer gives or throws into a result, so the caller can compare two
 * installers without a catch. Only a success of exactly true counts. Otherwise the first text that
 * isn't blank is the reason, message before error: { message: ' ', error: 'no Studio' } fails with
 * "no Studio", and {} fails with the text in silentFailure.
 */
async function attempt(install: () => Promise<unknown>, silentFailure: string): Promise<SetupResult> {
  try {
    const result = await install();
    // The spread keeps further fields of the answer, such as a hash, for the caller.
    if (isRecord(result) && result.success === true) return { ...result, success: true };
    const texts = isRecord(result) ? [result.message, result.error] : [result];
    const text = texts.find((value) => typeof value === 'string' && value.trim());
    return { success: false, error: typeof text === 'string' ? text.trim() : silentFailure };
  } catch (error) {
    return { success: false, error: errorMessageOr(error, 'Unknown error') };
  }
}

/** Never rejects. */
export async function removeBootstrapFile(): Promise<void> {
  const bridge = shellBridge();
  try {
    const path = await bootstrapPath(bridge);
    // No path, or a host that can't delete, leaves this undefined and passes quietly. Only an
    // explicit failure is thrown, to be logged below.
    const removed = path ? await bridge?.deleteFile?.(path) : undefined;
    if (removed?.success === false) throw new Error(removed.error);
  } catch (error) {
    console.warn('[plugin-bootstrap] The key file could not be deleted:', error);
  }
}
