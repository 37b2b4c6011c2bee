import type { PageConfig } from '../core/contracts/state.ts';
import { asRecord } from '../core/outside-values.ts';
import { getRaw, set } from '../core/storage.ts';
import { siteUrlFromConfig } from '../core/urls.ts';

/** The site's last word, which holds until it answers again. */
const PROXY_SWITCH_KEY = 'quorvex_claude_api_proxy_enabled';

function readProxySwitch(answer: unknown): boolean | undefined {
  const { claude_api_proxy_enabled, claudeApiProxyEnabled } = asRecord(answer);
  return [claude_api_proxy_enabled, claudeApiProxyEnabled].find((value) => typeof value === 'boolean');
}

/** On unless the site has turned it off. */
export function recallProxySwitch(): boolean {
  return getRaw(PROXY_SWITCH_KEY) !== 'false';
}

/** The site's switches for this session. Whatever goes wrong leaves the configuration as it is. */
export async function loadRuntimeConfig(config: PageConfig): Promise<void> {
  const site = siteUrlFromConfig(config, '');
  if (!site) return;
  try {
    const response = await fetch(`${site}/api/desktop-runtime-config`, { cache: 'no-store' });
    if (!response.ok) throw new Error(`runtime config failed: ${response.status}`);
    config.claudeApiProxyEnabled = readProxySwitch(await response.json()) ?? config.claudeApiProxyEnabled;
    set(PROXY_SWITCH_KEY, config.claudeApiProxyEnabled);
  } catch (error) {
    console.warn('Failed to load Quorvex runtime config:', error);
  }
}
