import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import WebSocket, { WebSocketServer } from 'ws';
import type { Hub } from '../app/src/js/core/hub.ts';
import { store } from '../app/src/js/core/state-store.ts';
import { WebSocketManager } from '../app/src/js/link/websocket.ts';
import { createTestHub } from '../app/src/js/testing/test-hub.ts';
import { type RunningHelper, startHelper } from '../peers/helper/helper.ts';
import { findFreePort } from '../peers/shared/free-port.ts';

let userData = '';
let helper: RunningHelper;
let link: WebSocketManager;
const handleMessage = vi.fn();
const onFrame = vi.fn();

const start = (port: number) => startHelper({ port, userData, edgeUrl: '', allowedOrigins: [], onFrame });

/** What the link uses of the hub. */
function createHub(port: number): Hub {
  const messageSender: Partial<Hub['messageSender']> = {
    releaseOverdueQueues() {},
    resetStopStateForReconnect: () => [],
  };
  const skillsManager: Partial<Hub['skillsManager']> = { async onHelperConnected() {} };
  const settings: Partial<Hub['settings']> = { onHelperConnected() {} };
  const messageRenderer: Partial<Hub['messageRenderer']> = { onHelperConnected() {} };
  const planModeManager: Partial<Hub['planModeManager']> = { handleReconnect() {} };
  const members = {
    store,
    messageSender,
    planModeManager,
    skillsManager,
    settings,
    messageRenderer,
    projectManager: createTestHub().projectManager,
    wsUrl: `ws://localhost:${port}/ws`,
    processingStartedAt: new Map(),
    prewarmedChatIds: new Set(),
    getEffectiveApiKey: () => 'qvx_key',
    isPlaytestActive: () => false,
    sendDiscordPresence() {},
    sendAddQuorvexMCPServerPreference() {},
    sendRenderStylePreference() {},
    async sendMcpServersPreference() {},
    maybePrewarmActiveCodexSession: () => false,
    handleMessage,
  };
  return members as Partial<Hub> as Hub;
}

beforeAll(async () => {
  userData = await mkdtemp(join(tmpdir(), 'quorvex-link-'));
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('HTMLElement', class {});
  vi.stubGlobal('document', { getElementById: () => null });
  vi.stubGlobal('shellBridge', {
    getUserDataPath: async () => userData,
    readFile: async (path: string) => ({ success: true, content: await readFile(path, 'utf8') }),
  });
});

beforeEach(async () => {
  vi.clearAllMocks();
  helper = await start(await findFreePort());
  link = new WebSocketManager(createHub(helper.port));
  link.baseBackoffMs = 20;
  link.openTimeoutMs = 200;
  link.connect();
  await vi.waitFor(() => expect(link.state).toBe('open'));
});

afterEach(async () => {
  link.stop();
  await helper.close();
});

afterAll(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }));

type Fault = 'takes connections and never answers' | 'selects another subprotocol' | 'ends within a frame';

/** Stands at the helper's address; gives its end and the number of connections that came. */
async function startBrokenHelper(port: number, fault: Fault) {
  const connections = new Set<Duplex>();
  const hangs = fault === 'takes connections and never answers';
  const sockets = new WebSocketServer({
    noServer: true,
    handleProtocols: () => (fault === 'selects another subprotocol' ? 'other' : 'quorvex.v1'),
  });
  const server = createServer((_request, response) => {
    if (!hangs) response.end('{"local_auth_version":1}');
  });
  server.on('upgrade', (request, socket, head) => {
    connections.add(socket);
    if (hangs) return;
    sockets.handleUpgrade(request, socket, head, () => {
      if (fault !== 'ends within a frame') return;
      socket.write(Buffer.from([0x81, 0x20, 0x7b]), () => socket.destroy());
    });
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
  return {
    connections,
    async close() {
      for (const socket of connections) socket.destroy();
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

test.each<Fault>([
  'takes connections and never answers',
  'selects another subprotocol',
  'ends within a frame',
])('a helper that %s is left for the next one', async (fault) => {
  const { port } = helper;
  await helper.close();
  await vi.waitFor(() => expect(link.send({ type: 'stop', session_id: 'chat-1' })).toBe(false));
  const broken = await startBrokenHelper(port, fault);
  await vi.waitFor(() => expect(broken.connections.size).toBeGreaterThan(1));
  await broken.close();

  onFrame.mockClear();
  helper = await start(port);
  await vi.waitFor(() => expect(onFrame).toHaveBeenCalledWith({ type: 'set_api_key', api_key: 'qvx_key' }));
  helper.broadcast({ type: 'emit', content: { message: 'back' } });
  await vi.waitFor(() => expect(handleMessage).toHaveBeenCalledOnce());
});

test('a frame that cannot be handled costs only itself', async () => {
  handleMessage.mockImplementationOnce(() => {
    throw new Error('broken handler');
  });
  helper.broadcast({ type: 'emit', content: { message: 'first' } });
  helper.broadcast({ type: 'emit', content: { message: 'second' } });
  await vi.waitFor(() => expect(handleMessage).toHaveBeenCalledTimes(2));
  expect(link.state).toBe('open');
});
