import { mkdirSync } from 'node:fs';
import {
  APP_ID,
  type Launch,
  type LaunchSource,
  PRODUCT_NAME,
  readLaunch,
  userDataFolder,
} from './lib/config.ts';
import { guardConsole } from './lib/system/log-guard.ts';
import { startHost } from './main.ts';
import type { HostPlatform } from './platform/host-platform.ts';

/** The first code to run: fixes folder, identity and crash reports, before anything else can depend on them. */
export function bootstrap(platform: HostPlatform): Promise<void> {
  guardConsole();
  const source: LaunchSource = {
    argv: process.argv,
    env: process.env,
    isPackaged: platform.app.isPackaged,
    isPackagedBuild: PACKAGED_BUILD,
  };
  setUserDataFolder(platform, source);
  const launch = readLaunch(source);
  if (launch.config.isTest) console.log('[quorvex] Running in TEST mode');
  setIdentity(platform);
  startCrashReporter(platform, launch);
  return startHost({ platform, launch });
}

function setUserDataFolder({ app }: HostPlatform, source: LaunchSource): void {
  try {
    const folder = userDataFolder(source, app.getPath('appData'));
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    app.setPath('userData', folder);
  } catch (error) {
    console.error('[BOOTSTRAP] Failed to set userData path:', error);
  }
}

function setIdentity({ app }: HostPlatform): void {
  if (process.platform === 'win32') {
    try {
      app.setName(PRODUCT_NAME);
      app.setAppUserModelId(APP_ID);
      console.log(`[BOOTSTRAP] Windows app identity configured: ${PRODUCT_NAME} (${APP_ID})`);
    } catch (error) {
      console.error('[BOOTSTRAP] Failed to configure Windows app identity:', error);
    }
  } else if (process.platform === 'darwin') {
    try {
      app.setName(PRODUCT_NAME);
      console.log(`[BOOTSTRAP] macOS app name set: ${PRODUCT_NAME}`);
    } catch (error) {
      console.error('[BOOTSTRAP] Failed to configure macOS app identity:', error);
    }
  }
}

function startCrashReporter({ crashReporter }: HostPlatform, { config, isDevLaunch }: Launch): void {
  const submitURL = `${config.siteUrl}/api/crash-report`;
  try {
    crashReporter.start({
      productName: PRODUCT_NAME,
      companyName: 'Quorvex',
      submitURL,
      uploadToServer: true,
      compress: false,
      ignoreSystemCrashHandler: false,
      globalExtra: {
        app_env: config.isTest ? 'test' : 'prod',
        app_arch: process.arch,
        app_packaged: isDevLaunch ? '0' : '1',
        ui_host: config.appUrl,
      },
    });
    console.log(`[CRASH] crashReporter started: ${submitURL}`);
    crashReporter.start = () => console.log('[CRASH] crashReporter already initialized in bootstrap');
  } catch (error) {
    console.error('[CRASH] Failed to start crashReporter in bootstrap:', error);
  }
}
