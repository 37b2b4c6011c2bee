import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { HostApp } from '../host-platform.ts';
import { Browser, freeProfile } from './browser.ts';
import { mayQuit } from './end-event.ts';
import { takeInstanceLock } from './instance-lock.ts';

export interface AppOptions {
  /** The built application. */
  appFolder: string;
  executable: string;
  headless: boolean;
  /** What must have ended before the application may. */
  beforeExit: () => Promise<unknown>;
}

function appDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return process.env.APPDATA || process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

export class ChromiumApp extends EventEmitter implements HostApp {
  readonly isPackaged = false;
  /** What follows the browser's own user agent, which is known only once it runs. */
  userAgentFallback = '';
  readonly commandLine = {
    appendSwitch: (name: string, value?: string) => {
      this.#switches.push(value === undefined ? `--${name}` : `--${name}=${value}`);
    },
  };
  readonly browser: Promise<Browser>;
  headless: boolean;
  /** Ends when the browser is up, or can't be had. */
  started: Promise<void> = Promise.resolve();
  readonly #options: AppOptions;
  readonly #switches: string[] = [];
  #userData = join(appDataFolder(), 'Quorvex Studio');
  #resolveBrowser: (browser: Browser) => void = () => {};
  #running: Browser | null = null;
  #gpuStatus: object = {};
  #quitting = false;
  #isSecondInstance = false;
  readonly #openWindows = new Set<EventEmitter>();

  constructor(options: AppOptions) {
    super();
    this.#options = options;
    this.headless = options.headless;
    this.browser = new Promise((resolve) => {
      this.#resolveBrowser = resolve;
    });
    process.on('exit', () => this.#running?.kill());
  }

  getPath(name: 'appData' | 'userData' | 'crashDumps'): string {
    if (name === 'appData') return appDataFolder();
    return name === 'userData' ? this.#userData : join(this.#userData, 'crashes');
  }
  setPath(_name: 'userData', path: string): void {
    if (!existsSync(path)) throw new Error(`The folder ${path} doesn't exist`);
    this.#userData = path;
  }
  getAppPath(): string {
    return this.#options.appFolder;
  }
  setName(): void {}
  setAppUserModelId(): void {}
  getGPUFeatureStatus(): object {
    return this.#gpuStatus;
  }
  requestSingleInstanceLock(): boolean {
    this.#isSecondInstance = !takeInstanceLock(this.#userData, () => this.emit('second-instance'));
    return !this.#isSecondInstance;
  }

  /** The browser starts while the host brings up its helper, so that the window then opens at once. */
  async whenReady(): Promise<void> {
    // The profile is in use by the application that holds the lock.
    if (this.#isSecondInstance) return;
    this.started = this.#startBrowser().catch((error: Error) => {
      if (this.#quitting) return; // The browser was ended in the middle of its start.
      console.error(error.message);
      process.exitCode = 1;
      this.quit();
    });
  }

  async #startBrowser(): Promise<void> {
    const profile = join(this.#userData, 'browser');
    await freeProfile(profile);
    if (this.#quitting) return;
    const start = async () => {
      const browser = new Browser({
        executable: this.#options.executable,
        profile,
        headless: this.headless,
        switches: this.#switches,
      });
      this.#running = browser;
      await browser.ready();
      return browser;
    };
    const browser = await start().catch((error: Error) => {
      if (this.headless || this.#quitting) throw error;
      console.error(`${error.message}\nNo window can be shown here, so it runs off-screen.`);
      this.headless = true;
      return start();
    });
    void browser.ended.then(() => {
      if (this.#quitting) return;
      console.error('The browser has ended, and the application ends with it.');
      this.quit();
    });
    this.#resolveBrowser(browser);
    const { gpu } = await browser.session.send('SystemInfo.getInfo');
    this.#gpuStatus = gpu.featureStatus ?? {};
    this.emit('gpu-info-update');
  }

  countWindow(window: EventEmitter): void {
    this.#openWindows.add(window);
    window.on('closed', () => {
      this.#openWindows.delete(window);
      if (this.#openWindows.size === 0 && !this.#quitting) this.emit('window-all-closed');
    });
  }

  quit(): void {
    if (this.#quitting || !mayQuit(this, this.#openWindows)) return;
    this.#quitting = true;
    void this.#end();
  }

  async #end(): Promise<void> {
    await this.#options.beforeExit();
    this.emit('will-quit');
    await this.#running?.stop();
    process.exit();
  }
}
