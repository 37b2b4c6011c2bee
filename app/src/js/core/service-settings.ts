/**
 * Every address around the application, for host and page alike. A development launch replaces them as one record
 * (`QUORVEX_SERVICES`, JSON), so that runs side by side each talk to their own stand-ins.
 */
export type Deployment = 'prod' | 'test';

interface DeploymentSettings {
  /** Bare origins: scheme and host, no path and no trailing slash. */
  readonly site: string;
  readonly siteFallback: string;
  readonly app: string;
  /** Account keys of this deployment begin so. The test prefix extends the production one. */
  readonly keyPrefix: string;
}

export interface ServiceSettings {
  readonly prod: DeploymentSettings;
  readonly test: DeploymentSettings;
  /** Port of the local helper on this machine. */
  readonly helperPort: number;
  readonly claudeInstallScript: string;
  /** Used when the install script names no download base. */
  readonly claudeDownloadBase: string;
  /** Where users read how to install Claude Code themselves. */
  readonly claudeInstallPage: string;
  readonly githubApi: string;
  readonly githubRaw: string;
  readonly githubWeb: string;
  readonly githubGist: string;
  readonly githubGistRaw: string;
  /** Where users get Rojo, the file sync server. */
  readonly rojoReleases: string;
  readonly discordInvite: string;
  /** Host names of hosted MCP servers that ask for a sign-in which the application can't do. */
  readonly figmaMcpHost: string;
  readonly elevenLabsMcpHost: string;
  readonly uvInstallPage: string;
}

export const SHIPPED_SERVICES: ServiceSettings = Object.freeze({
  prod: Object.freeze({
    site: 'https://quorvex.example',
    siteFallback: 'https://www.quorvex.example',
    app: 'https://app.quorvex.example',
    keyPrefix: 'qvx_',
  }),
  test: Object.freeze({
    site: 'https://test.quorvex.example',
    siteFallback: 'https://www.test.quorvex.example',
    app: 'https://app.test.quorvex.example',
    keyPrefix: 'qvx_test_',
  }),
  helperPort: 8765,
  claudeInstallScript: 'https://claude.ai/install.ps1',
  claudeDownloadBase: 'https://downloads.claude.ai/claude-code-releases',
  claudeInstallPage: 'https://code.claude.com/docs/en/setup',
  githubApi: 'https://api.github.com',
  githubRaw: 'https://raw.githubusercontent.com',
  githubWeb: 'https://github.com',
  githubGist: 'https://gist.github.com',
  githubGistRaw: 'https://gist.githubusercontent.com',
  rojoReleases: 'https://github.com/rojo-rbx/rojo/releases',
  discordInvite: 'https://discord.gg/quorvex',
  figmaMcpHost: 'mcp.figma.com',
  elevenLabsMcpHost: 'api.elevenlabs.io',
  uvInstallPage: 'https://docs.astral.sh/uv/getting-started/installation/',
});

declare global {
  /** Set before any page script in a development launch, by the host's preload. */
  var quorvexServices: unknown;
}

/** This module imports nothing, since the build loads it by itself. */
function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Overlays `overrides` field by field; what has another type than the shipped value is ignored. */
function overlay<T extends object>(shipped: T, overrides: unknown): T {
  if (!isRecord(overrides)) return shipped;
  const entries = Object.entries(shipped).map(([name, value]) => {
    const override = overrides[name];
    if (isRecord(value)) return [name, overlay(value, override)];
    return [name, typeof override === typeof value ? override : value];
  });
  return Object.freeze(Object.fromEntries(entries));
}

export function readServiceSettings(overrides: unknown): ServiceSettings {
  return overlay(SHIPPED_SERVICES, overrides);
}

/** The settings in force in this page or host process. */
export const services: ServiceSettings = readServiceSettings(globalThis.quorvexServices);

/** What lies below a site's origin. */
export function addressesOfSite(siteUrl: string) {
  return { siteUrl, edgeUrl: `${siteUrl}/edge`, releasesUrl: `${siteUrl}/releases` };
}
