/** Starts the built application the way a checkout does, off-screen, and gives tests its window. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { type ConnectionTransport, connect, type Page } from 'puppeteer-core';
import { BREACH } from '../peers/helper/switches.ts';
import { PATIENCE_MS } from './patience.ts';

/** Commands and tests run in the root of the checkout. */
const HOST = resolve('build', 'dev', 'host.mjs');

export interface StartOptions {
  userData: string;
  services: object;
  /** The host's main file, that of a checkout unless given. */
  entry?: string;
  args?: string[];
  env?: Record<string, string>;
}

export interface Application {
  readonly host: ChildProcess;
  /** All that host, helper and page have logged so far. */
  readonly log: () => string;
  /** The window's page, once it is there. */
  page(): Promise<Page>;
  /** The exit code of the host; fails when the page has sent what the helper doesn't know. */
  readonly ended: Promise<number | null>;
}

/** Speaks with the browser through the host, which hands the messages on. */
function transportThrough(host: ChildProcess): ConnectionTransport {
  const transport: ConnectionTransport = {
    // A host that has just died takes no message; its exit then fails every call that waits.
    send: (text) => void host.send(JSON.parse(text), () => {}),
    close() {},
  };
  host.on('message', (message) => transport.onmessage?.(JSON.stringify(message)));
  host.on('exit', () => transport.onclose?.());
  return transport;
}

export function startApplication({
  userData,
  services,
  entry = HOST,
  args = [],
  env = {},
}: StartOptions): Application {
  const host = fork(entry, args, {
    silent: true,
    execArgv: [],
    env: {
      ...process.env,
      QUORVEX_DEV_USERDATA: userData,
      QUORVEX_SERVICES: JSON.stringify(services),
      QUORVEX_OFFSCREEN: '1',
      ...env,
    },
  });
  let log = '';
  for (const stream of [host.stdout, host.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      log += text;
    });
  }
  // The test connects to the browser only once it asks for a page: the browser behaves differently while somebody
  // watches.
  let browser: ReturnType<typeof connect> | undefined;
  return {
    host,
    log: () => log,
    async page() {
      browser ??= connect({ transport: transportThrough(host), defaultViewport: null });
      const target = await (await browser).waitForTarget((candidate) => candidate.type() === 'page', {
        timeout: PATIENCE_MS,
      });
      const page = await target.page();
      if (!page) throw new Error('The window has no page');
      page.setDefaultTimeout(PATIENCE_MS);
      return page;
    },
    ended: once(host, 'exit').then(([code]) => {
      if (log.includes(BREACH)) throw new Error(log.slice(log.indexOf(BREACH)).split('\n')[0]);
      return code;
    }),
  };
}
