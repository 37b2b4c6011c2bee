import type { Protocol } from 'devtools-protocol';

const SYSTEM_NAMES: Readonly<Record<string, string>> = { win32: 'Windows', darwin: 'macOS' };

/** The browser's own user agent with a suffix, and the details that it would otherwise drop with its own text. */
export function describeUserAgent(
  { userAgent, product }: Pick<Protocol.Browser.GetVersionResponse, 'userAgent' | 'product'>,
  suffix: string,
): Protocol.Emulation.SetUserAgentOverrideRequest {
  const version = product.split('/')[1] ?? '';
  const brand = 'Chromium';
  return {
    userAgent: userAgent.replace('Headless', '') + suffix,
    userAgentMetadata: {
      brands: [{ brand, version: version.split('.')[0] ?? '' }],
      fullVersionList: [{ brand, version }],
      platform: SYSTEM_NAMES[process.platform] ?? 'Linux',
      platformVersion: '',
      architecture: process.arch.startsWith('arm') ? 'arm' : 'x86',
      bitness: process.arch.includes('64') ? '64' : '32',
      model: '',
      mobile: false,
    },
  };
}
