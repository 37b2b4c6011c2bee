/** The local helper: its routes, its socket and its files, in whatever process it runs. */
import { createHash, timingSafeEqual } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile, realpath } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { extname, join, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocketServer } from 'ws';
import type { InboundFrame } from '../../app/src/js/protocol/frames.ts';
import { installStub } from '../shared/cli-stubs.ts';
import {
  type Answer,
  events,
  type Handler,
  isAllowedOrigin,
  isLocalHost,
  json,
  type PeerRequest,
  type Routes,
  serve,
} from '../shared/http.ts';
import { ensureStudioGame, hasScript, studioGameFolder } from '../shared/studio-game.ts';
import { asRecord, asText, type Fields } from '../shared/values.ts';
import { playAgent } from './agent/agent.ts';
import { Connection } from './connection.ts';
import { EdgeRelay } from './edge-relay.ts';
import { Sessions } from './sessions.ts';
import { setupRoutes } from './setup.ts';
import { DocumentStore } from './storage.ts';
import type { HelperSwitches, TurnScript } from './switches.ts';
import { ensureToken } from './token.ts';
import type { TurnRequest } from './turn-request.ts';

const SOCKET_PROTOCOL = 'quorvex.v1';
/**
 * A browser's WebSocket cannot set request headers, so the page offers the token as a second
 * subprotocol behind this prefix.
 */
const TOKEN_PROTOCOL = 'quorvex.auth.';
const SETUP_STEP_MS = 900;

const PICTURE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.glb': 'model/gltf-binary',
};

export interface HelperOptions {
  /** 0 takes a free one. */
  port: number;
  userData: string;
  /**
   * An empty one turns off both the relay and the charges.
   */
  edgeUrl: string;
  /** Origins of the page, beside those of a file. */
  allowedOrigins: readonly string[];
  /** The file that runs, whose digest `/health` reports. */
  executable?: string;
  /**
   * Called anew at each use, so a change takes effect while the helper runs.
   */
  switches?: () => HelperSwitches;
  /** Every frame of the page, as it came. */
  onFrame?: (frame: Fields) => void;
  /** A breach of the socket's contract by the page. Without a listener it is thrown, which fails the test that runs. */
  onProblem?: (problem: string) => void;
}

export interface RunningHelper {
  readonly port: number;
  readonly token: string;
  /** Sends a frame to every connected page, as the edge does it. */
  broadcast(frame: InboundFrame): void;
  close(): Promise<void>;
}

/** Folder of the pictures and models that the agent makes, the only files that the two open routes serve. */
export function pictureFolder(userData: string): string {
  // Names the folder without creating it; as long as it does not exist, the file routes answer
  // 403.
  return join(userData, 'agent-pictures');
}

/**
 * Streams the file, so a large executable is never held in memory whole.
 */
async function digestOf(path: string): Promise<string> {
  const hash = createHash('md5');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

/**
 * `timingSafeEqual` throws on inputs of different length. Hashing first makes both 32 bytes, and
 * the time taken does not tell how much of a guess was right.
 */
function sameText(a: string, b: string): boolean {
  const [left, right] = [a, b].map((text) => createHash('sha256').update(text).digest());
  return left !== undefined && right !== undefined && timingSafeEqual(left, right);
}

function throwProblem(problem: string): never {
  throw new Error(problem);
}

/**
 * The token and the studio game are awaited before the server starts, so the first request already
 * finds them.
 */
export async function startHelper(options: HelperOptions): Promise<RunningHelper> {
  const { userData, edgeUrl, allowedOrigins } = options;
  const switches = options.switches ?? ((): HelperSwitches => ({}));
  const token = await ensureToken(userData);
  await ensureStudioGame(userData);
  const store = new DocumentStore(userData);
  const sessions = new Sessions(userData);
  const connections = new Set<Connection>();

  // `/health` reports this empty text until the hash is ready; hashing runs in the background and
  // does not hold up the start.
  let digest = '';
  if (options.executable) {
    void digestOf(options.executable).then(
      (value) => {
        digest = value;
      },
      () => {}, // an unreadable file reads as one that is still being hashed
    );
  }

  // Checks the token before the handler runs, so a refused request has no effect and gets a 401
  // without a body.
  function guarded(handler: Handler): Handler {
    return (request) => {
      const given = asText(request.headers['x-quorvex-local-token']);
      return sameText(given, token) ? handler(request) : { status: 401 };
    };
  }

  function health(): Answer {
    // `older` and `withoutLocalAuth` leave their fields out altogether, so a page has to cope with
    // their absence.
    const { neverReady, older, withoutLocalAuth } = switches();
    return json({
      status: neverReady ? 'starting' : 'healthy',
      ready: !neverReady,
      executable_md5: digest,
      studio: { message_seen: true },
      ...(older ? {} : { features: ['skills_v1'] }),
      ...(withoutLocalAuth ? {} : { local_auth_version: 1 }),
    });
  }

  /** Checked on the resolved path: a link in the folder leads nowhere. */
  async function servePicture({ url }: PeerRequest, extension: string): Promise<Answer> {
    const forbidden: Answer = { status: 403 };
    const path = await realpath(url.searchParams.get('path') ?? '').catch(() => '');
    // The folder is resolved as well, since a parent of it may be a link; comparing a resolved
    // path with an unresolved one would then refuse every picture.
    const folder = await realpath(pictureFolder(userData)).catch(() => '');
    // The separator keeps out siblings such as `agent-pictures-old`. The test for an empty folder
    // matters: the prefix would otherwise be the bare separator, with which any absolute POSIX
    // path begins. The extension must match in case too.
    if (!folder || !path.startsWith(folder + sep) || extname(path) !== extension) return forbidden;
    const headers = { 'Content-Type': PICTURE_TYPES[extension] ?? '', 'Cache-Control': 'no-store' };
    return { status: 200, headers, body: await readFile(path) };
  }

  async function openScript({ json: body }: PeerRequest): Promise<Answer> {
    const path = asText(asRecord(body).path);
    // A script that is not found is an answer with `success: false`, so the page must read the
    // body.
    const found = await hasScript(studioGameFolder(userData), path);
    return json(found ? { success: true } : { success: false, error: 'The script is not in the open game.' });
  }

  // The `done` event comes only after the install has returned; one that throws ends the stream
  // without it.
  async function* upgradeClaude() {
    yield { data: 'Checking for updates' };
    await delay(switches().pace ?? SETUP_STEP_MS);
    const version = await installStub(userData, 'claude');
    yield { data: `Claude Code ${version} is installed` };
    yield { event: 'done', data: 'success' };
  }

  // These answer without the token. The two file routes differ only in the extension, so a `.glb`
  // asked of the picture route gets 403.
  const open: Routes = {
    'GET /health': health,
    'GET /playtest-image': (request) => servePicture(request, '.png'),
    'GET /blender-preview-file': (request) => servePicture(request, '.glb'),
  };
  // Each of these is wrapped in `guarded` when the server starts, so a new entry needs no token
  // check of its own.
  const withToken: Routes = {
    'POST /open-script': openScript,
    'POST /chat-sync/resolve': async (request) => json(await sessions.resolve(asRecord(request.json))),
    'POST /chat-sync/read': async (request) => json(await sessions.read(request.json)),
    'POST /upgrade-claude': () => events(upgradeClaude()),
    'POST /storage/v1/load': async (request) => json(await store.load(request.json)),
    'POST /storage/v1/commit': async (request) => {
      // Content and expected revision are split off; the fields that remain name the document to
      // write.
      const { content, expected_revision: expected, ...target } = asRecord(request.json);
      return json(await store.commit(target, content, expected));
    },
    'POST /storage/v1/recover': async (request) => json(await store.recover(request.json)),
    'POST /storage/v1/delete': async (request) => json(await store.delete(request.json)),
    'POST /storage/v1/sweep': async () => json(await store.sweep()),
    'POST /storage/v1/list-backups': async (request) => json(await store.listBackups(request.json)),
    ...setupRoutes({
      isOlder: () => switches().older === true,
      userData,
      siteUrl: edgeUrl.replace(/\/edge$/, ''),
      // With the default pace `pause(3)` waits 2700 ms; with a pace of 0 it does not wait.
      pause: (steps = 1) => delay(steps * (switches().pace ?? SETUP_STEP_MS)),
    }),
  };

  // ---- the socket

  const sockets = new WebSocketServer({
    noServer: true,
    // Selects the plain protocol only, so the answer to the handshake never repeats the token.
    handleProtocols: (offered) => offered.has(SOCKET_PROTOCOL) && SOCKET_PROTOCOL,
  });

  function mayConnect(request: IncomingMessage): boolean {
    if (switches().withoutLocalAuth) return true;
    // For example, "quorvex.v1, quorvex.auth.abc" becomes two items, and "abc" is compared with
    // the token. Without a token item the comparison gets an empty text.
    const offered = asText(request.headers['sec-websocket-protocol']).split(/\s*,\s*/);
    const given = offered.find((protocol) => protocol.startsWith(TOKEN_PROTOCOL)) ?? '';
    return sameText(given.slice(TOKEN_PROTOCOL.length), token);
  }

  // Counts for the life of the helper, over all connections, so `times` is not reset when a page
  // reconnects.
  const scriptsPlayed = new Map<string, number>();

  // The first script that fits and is not used up wins, so their order matters. One without a
  // prompt fits every turn and hides those after it until its `times` run out.
  function takeScript(prompt: string): TurnScript | null {
    for (const script of switches().turns ?? []) {
      if (script.prompt !== undefined && !prompt.includes(script.prompt)) continue;
      // Keyed by content, as `switches()` may build new objects at each call. Two scripts with
      // equal content therefore share one count.
      const key = JSON.stringify(script);
      const played = scriptsPlayed.get(key) ?? 0;
      // With `times: 1` the first turn sees 0 and plays the script; the next sees 1 and moves on
      // to a later script.
      if (played >= (script.times ?? Number.POSITIVE_INFINITY)) continue;
      scriptsPlayed.set(key, played + 1);
      return script;
    }
    return null;
  }

  /** The account's balance lies with the site; a site that is away costs nobody a turn. */
  function charge(request: TurnRequest, amount: { credits: number } | { actions: number }): void {
    const { apiKey, chatId, messageIndex } = request;
    if (!apiKey || !edgeUrl) return;
    // Not awaited, so the turn does not wait for the site. Message 3 of `chat-1` is charged under
    // the id "chat-1:3".
    fetch(`${edgeUrl}/turn-charges`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ turn_id: `${chatId}:${messageIndex}`, ...amount }),
    }).catch(() => {});
  }

  function broadcast(frame: InboundFrame | Fields): void {
    for (const connection of connections) connection.send(frame);
  }

  // Frames from the edge go to every connected page. The relay stays idle until a page sends a
  // key.
  const relay = new EdgeRelay(edgeUrl, broadcast);

  function onFrame(frame: Fields): void {
    // One relay serves all pages, so the key sent last replaces the one before, whichever page it
    // came from.
    if (frame.type === 'set_api_key') relay.useKey(asText(frame.api_key));
    options.onFrame?.(frame);
  }

  const service = await serve(
    {
      routes: {
        ...open,
        ...Object.fromEntries(Object.entries(withToken).map(([name, handler]) => [name, guarded(handler)])),
      },
      allowedOrigins,
      allowedMethods: 'GET, POST',
      allowedHeaders: 'Content-Type, Accept, X-Quorvex-Local-Token',
      faults: () => switches().faults ?? [],
      upgrade(request, socket, head) {
        // Browsers do not apply CORS to WebSockets, so host and origin must be checked here,
        // before the handshake. All four conditions have to hold.
        const { host, origin } = request.headers;
        const welcome =
          new URL(request.url ?? '/', 'http://localhost').pathname === '/ws' &&
          isLocalHost(host, service.port) &&
          isAllowedOrigin(origin, allowedOrigins) &&
          mayConnect(request);
        if (!welcome) {
          // An upgrade comes with a bare socket and no response object, so the refusal is written
          // out as raw HTTP.
          socket.end('HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\nConnection: close\r\n\r\n');
          return;
        }
        sockets.handleUpgrade(request, socket, head, (webSocket) => {
          const connection = new Connection(webSocket, {
            userData,
            sessions,
            agent: (turn) => playAgent(turn, pictureFolder(userData)),
            switches,
            takeScript,
            charge,
            onFrame,
            onProblem: options.onProblem ?? throwProblem,
          });
          connections.add(connection);
          // Without this, `broadcast` would go on sending to closed connections, and the set would
          // grow with each reload of the page.
          webSocket.on('close', () => connections.delete(connection));
        });
      },
    },
    options.port,
  );

  return {
    port: service.port,
    token,
    broadcast,
    async close() {
      // An empty key aborts the relay's request to the edge and starts no new one.
      relay.useKey('');
      // Open WebSockets would keep the server from finishing its close, so they are cut first,
      // without a closing handshake.
      for (const client of sockets.clients) client.terminate();
      await service.close();
    },
  };
}
