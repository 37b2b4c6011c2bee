/** Chooses once per page load which address of the maker's site the page talks to. */
import { asRecord } from './outside-values.ts';
import { addressesOfSite, type Deployment, services } from './service-settings.ts';

const HEALTH_TIMEOUT_MS = 2500;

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

/**
 * A copy of the configuration with the addresses of the first healthy origin, or of the primary when none is. A site
 * that isn't one of ours (a developer's) stays as configured.
 */
export async function selectConnectionConfig<Config extends ConnectionConfig>(
  config: Config,
  request: typeof fetch = fetch,
): Promise<Config> {
  const deployment: Deployment = config.isTest ? 'test' : 'prod';
  const { site: primary, siteFallback: fallback } = services[deployment];
  const configured = config.siteUrl?.replace(/\/+$/, '');
  if (configured && configured !== primary && configured !== fallback) return config;

  const useFallback =
    !(await isHealthy(primary, deployment, request)) && (await isHealthy(fallback, deployment, request));
  const origin = useFallback ? fallback : primary;
  selectedOrigins[deployment] = origin;
  return { ...config, ...addressesOfSite(origin) };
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
