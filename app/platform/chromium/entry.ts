import { join } from 'node:path';
import { bootstrap } from '../../bootstrap.ts';
import { signInForDevelopment } from '../development-account.ts';
import { acceptDriver } from './driver.ts';
import { createChromiumPlatform } from './platform.ts';

const { env } = process;
const hasDisplay = process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
if (!hasDisplay) console.log('This machine has no display, so the window runs off-screen.');

const platform = createChromiumPlatform({
  appFolder: join(import.meta.dirname, '..', 'app'),
  shimPath: join(import.meta.dirname, 'shim.js'),
  executable: env.QUORVEX_BROWSER ?? 'chromium',
  headless: !hasDisplay || env.QUORVEX_OFFSCREEN === '1',
  answers: env.QUORVEX_DIALOG_ANSWERS ? JSON.parse(env.QUORVEX_DIALOG_ANSWERS) : null,
  recordPath: env.QUORVEX_OPENED_LOG,
  keychainPassword: env.QUORVEX_KEYCHAIN,
});
acceptDriver({ browser: platform.app.browser, quit: () => platform.app.quit() });
void bootstrap(platform).then(signInForDevelopment);
