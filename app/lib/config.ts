import { join } from 'node:path';
import packageJson from '../../package.json';
import type { HostConfig } from '../src/js/core/bridge.ts';
import {
  addressesOfSite,
  readServiceSettings,
  type ServiceSettings,
} from '../src/js/core/service-settings.ts';

const manifest: { version: string; productName: string; build?: { appId?: string; productName?: string } } =
  packageJson;

export const VERSION = manifest.version;
export const PRODUCT_NAME = manifest.build?.productName ?? manifest.productName;
export const APP_ID = manifest.build?.appId ?? 'example.quorvex.studio';

/** What decides how a run is configured. */
export interface LaunchSource {
  argv: readonly string[];
  env: Readonly<Record<string, string | undefined>>;
  isPackaged: boolean;
  /** Built for the installers: takes no addresses from the environment. */
  isPackagedBuild: boolean;
}

/** Fixed for the whole run. */
export interface Launch {
  readonly config: HostConfig;
  readonly services: ServiceSettings;
  /** Started from a checkout, or asked to behave so: loads the shipped page and leaves the helper executable alone. */
  readonly isDevLaunch: boolean;
  readonly allowsDevTools: boolean;
  readonly opensDevTools: boolean;
}

function isDevLaunch({ env, isPackaged }: LaunchSource): boolean {
  return env.QUORVEX_DEV === '1' || !isPackaged;
}

export function readLaunch(source: LaunchSource): Launch {
  const { argv, env, isPackagedBuild } = source;
  // A typing error here must not lead a test run to the real services, so it ends the start.
  const overrides: unknown =
    isPackagedBuild || !env.QUORVEX_SERVICES ? null : JSON.parse(env.QUORVEX_SERVICES);
  const services = readServiceSettings(overrides);
  const isTest = argv.includes('--test') || env.QUORVEX_ENV?.trim() === 'test';
  const { site, app } = isTest ? services.test : services.prod;
  const isDev = isDevLaunch(source);
  return {
    config: { isTest, appUrl: app, ...addressesOfSite(site) },
    services,
    isDevLaunch: isDev,
    allowsDevTools: isDev || argv.includes('--debug'),
    opensDevTools: argv.includes('--dev') || argv.includes('--debug'),
  };
}

/**
 * Where this run keeps its files. A run from a checkout never shares the folder of an installed application, and
 * `QUORVEX_DEV_USERDATA` gives each one its own.
 */
export function userDataFolder({ env, isPackaged }: LaunchSource, appDataFolder: string): string {
  if (isPackaged) return join(appDataFolder, 'quorvex');
  return env.QUORVEX_DEV_USERDATA || join(appDataFolder, 'quorvex-dev');
}
