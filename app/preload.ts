import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { EVENT_SUBSCRIPTIONS, REQUEST_CHANNELS } from './src/js/core/bridge.ts';
import { errorMessage } from './src/js/core/errors.ts';

/** What the framework puts before the message of a request that failed in the host. */
const REMOTE_ERROR_PREFIX = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;

async function request(channel: string, args: unknown[]): Promise<unknown> {
  try {
    return await ipcRenderer.invoke(channel, ...args);
  } catch (error) {
    const message = errorMessage(error);
    throw new Error(message.replace(REMOTE_ERROR_PREFIX, ''));
  }
}

/** The local path of a dropped file, empty for one that a script made. */
function getPathForFile(file: unknown): string {
  try {
    return webUtils.getPathForFile(file as File);
  } catch {
    return '';
  }
}

const requests = Object.entries(REQUEST_CHANNELS).map(([method, channel]) => [
  method,
  (...args: unknown[]) => request(channel, args),
]);

/** The host tells it as soon as the page has loaded, which may be before the page listens. */
let blurStatus: unknown;
ipcRenderer.on('native-blur-status', (_event, payload) => {
  blurStatus = payload;
});

const subscriptions = Object.entries(EVENT_SUBSCRIPTIONS).map(([channel, method]) => [
  method,
  (listener: (payload: unknown) => void) => {
    ipcRenderer.on(channel, (_event, payload) => listener(payload));
    if (channel === 'native-blur-status' && blurStatus !== undefined) listener(blurStatus);
  },
]);

contextBridge.exposeInMainWorld('shellBridge', {
  ...Object.fromEntries([...requests, ...subscriptions]),
  getPlatform: () => process.platform,
  getPathForFile,
});

if (!PACKAGED_BUILD && process.env.QUORVEX_DEV_ACCOUNT_KEY) {
  contextBridge.exposeInMainWorld('quorvexSkipsFirstRun', true);
}

if (!PACKAGED_BUILD && process.env.QUORVEX_SERVICES) {
  contextBridge.exposeInMainWorld('quorvexServices', JSON.parse(process.env.QUORVEX_SERVICES));
}
