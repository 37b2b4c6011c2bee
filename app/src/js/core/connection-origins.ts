/** Chooses once per page load which address of the maker's site the page talks to. */
import { asRecord } from './outside-values.ts';
import { addressesOfSite, type Deployment, services } from './service-settings.ts';
import { getRaw, set } from './storage.ts';

const HEALTH_TIMEOUT_MS = 2500;
/** The origin that answered last: the next start works with it until the site has answered again. */
const LAST_ORIGIN_KEY = 'quorvex_last_site_origin';

interface ConnectionConfig {
  isTest: boolean;
  siteUrl?: string;
  edgeUrl?: string;
  releasesUrl?: string;
}

const selectedOrigins: Record<Deployment, string> = {
  prod: services.prod.site,
  test: services.test.site,
};

/** The chosen origin of "test" for "test", of production for everything else. */
export function serviceOrigin(deployment: unknown): string {
  return selectedOrigins[deployment === 'test' ? 'test' : 'prod'];
}

const deploymentOf = ({ isTest }: ConnectionConfig): Deployment => (isTest ? 'test' : 'prod');

/** Empty for a site that isn't one of ours (a developer's), which stays as configured. */
function knownOrigins(config: ConnectionConfig): string[] {
  const { site, siteFallback } = services[deploymentOf(config)];
  const configured = config.siteUrl?.replace(/\/+$/, '');
  return !configured || configured === site || configured === siteFallback ? [site, siteFallback] : [];
}

function withOrigin<Config extends ConnectionConfig>(config: Config, origin: string): Config {
  selectedOrigins[deploymentOf(config)] = origin;
  return { ...config, ...addressesOfSite(origin) };
}

/** A copy of the configuration with the addresses that worked last time. */
export function recallConnectionConfig<Config extends ConnectionConfig>(config: Config): Config {
  const last = knownOrigins(config).find((origin) => origin === getRaw(LAST_ORIGIN_KEY));
  return last ? withOrigin(config, last) : config;
}

/** A copy of the configuration with the addresses of the first healthy origin; without one, of the site's own. */
export async function selectConnectionConfig<Config extends ConnectionConfig>(
  config: Config,
  request: typeof fetch = fetch,
): Promise<Config> {
  const deployment = deploymentOf(config);
  const origins = knownOrigins(config);
  const [primary] = origins;
  if (!primary) return config;
  for (const origin of origins) {
    if (!(await isHealthy(origin, deployment, request))) continue;
    set(LAST_ORIGIN_KEY, origin);
    return withOrigin(config, origin);
  }
  return withOrigin(config, primary);
}

async function isHealthy(origin: string, deployment: Deployment, request: typeof fetch): Promise<boolean> {
  try {
    const response = await request(`${origin}/api/connection-health`, {
      credentials: 'omit',
      cache: 'no-store',
      redirect: 'error',
      signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS),
    });
    const health: unknown = response.ok ? await response.json() : null;
    return isHealthOf(deployment, health);
  } catch {
    // Unreachable, too slow, redirected or not JSON: all the same to the choice.
    return false;
  }
}

/** A captive portal or a wrong deployment answers too; only the site names itself. */
function isHealthOf(deployment: Deployment, health: unknown): boolean {
  const { service, environment } = asRecord(health);
  return service === 'quorvex' && environment === deployment;
}
