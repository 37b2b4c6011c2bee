/** The small HTTP server behind every peer: one table of routes per service, origins, faults. Loopback only. */
import { once } from 'node:events';
import {
  createServer as createHttpServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { createServer as createNetServer, type Server, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { gunzipSync } from 'node:zlib';
import { type Fault, FaultCounter, matches } from './faults.ts';
import { errorMessage, isRecord, parseJson } from './values.ts';

/**
 * Holds for the body as it arrives and again for what it unpacks to.
 */
const MAX_BODY_BYTES = 256 * 1024 * 1024;

export interface PeerRequest {
  readonly method: string;
  readonly url: URL;
  /** The named parts of the route's path, decoded. */
  readonly params: Readonly<Record<string, string>>;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
  /** The body as JSON, undefined when it is none. */
  readonly json: unknown;
}

/**
 * If `json` is set it wins over `body`. An iterable body goes out piece by piece, with no length
 * announced.
 */
export interface Answer {
  status: number;
  headers?: Record<string, string>;
  json?: unknown;
  body?: string | Uint8Array | AsyncIterable<string>;
}

export type Handler = (request: PeerRequest) => Answer | Promise<Answer>;

/** "GET /chats/:id" to its handler; a last part `*rest` takes all that remains of the path. */
export type Routes = Record<string, Handler>;

export interface Service {
  routes: Routes;
  /** Page origins that may read the answers, beside that of the shipped page. */
  allowedOrigins: readonly string[];
  allowedMethods: string;
  allowedHeaders: string;
  exposedHeaders?: string;
  /**
   * Called anew for each request that has found its route, so a changed list counts from the next
   * one on.
   */
  faults?: () => readonly Fault[];
  /**
   * Gets the request past `handle`, so checks of host and origin are up to this function, and
   * faults don't apply.
   */
  upgrade?: (request: IncomingMessage, socket: Duplex, head: Buffer) => void;
}

export interface Identity {
  key: string;
  certificate: string;
}

export interface RunningService {
  readonly port: number;
  /** `http://localhost:<port>`; with an identity the same port also answers https. */
  readonly origin: string;
  close(): Promise<void>;
}

export function json(value: unknown, status = 200): Answer {
  return { status, json: value };
}

export function failure(status: number, error: string): Answer {
  return { status, json: { error } };
}

export function text(body: string, type = 'text/plain; charset=utf-8', status = 200): Answer {
  return { status, headers: { 'Content-Type': type }, body };
}

export function page(title: string, body: string): Answer {
  return text(
    `<!doctype html><meta charset="utf-8"><title>${title}</title><style>body{font:16px system-ui;max-width:34rem;margin:4rem auto;padding:0 1rem}</style><h1>${title}</h1><p>${body}</p>`,
    'text/html; charset=utf-8',
  );
}

/** A stream of server-sent events; without a name an event is a plain message. */
export function events(source: AsyncIterable<{ event?: string; data: string }>): Answer {
  async function* lines() {
    for await (const { event, data } of source) {
      const name = event ? `event: ${event}\n` : '';
      // With the `m` flag `^` matches at every line, so `a\nb` goes out as two `data:` lines,
      // which the browser joins again. The empty line ends the event.
      yield `${name}${data.replace(/^/gm, 'data: ')}\n\n`;
    }
  }
  return {
    status: 200,
    headers: { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' },
    body: lines(),
  };
}

/**
 * The origin of the shipped page. A plain browser calls it `null`, as it does every sandboxed frame of any web page.
 */
const FILE_ORIGIN = 'file://';

/**
 * A request without an Origin header passes, as programs other than browsers usually send none.
 * The origin `null` passes only if the list names it.
 */
export function isAllowedOrigin(origin: string | undefined, allowed: readonly string[]): boolean {
  return origin === undefined || origin === FILE_ORIGIN || allowed.includes(origin);
}

/** A page that reaches us under a name of its own (a rebound DNS entry) is refused. */
export function isLocalHost(host: string | undefined, port: number): boolean {
  return host === `localhost:${port}` || host === `127.0.0.1:${port}`;
}

interface CompiledRoute {
  /**
   * Kept as written in the table, because the `route` of a fault is compared with it.
   */
  name: string;
  method: string;
  pattern: RegExp;
  handler: Handler;
}

/**
 * Keeps the order of the table. The first match wins later, so a narrow route has to stand before
 * a wider one.
 */
function compile(routes: Routes): CompiledRoute[] {
  return Object.entries(routes).map(([name, handler]) => {
    const [method = '', path = ''] = name.split(' ');
    // Escaping comes first and spares `:` and `*`; done later, it would destroy the groups just
    // inserted. `/chats/:id` becomes `/chats/(?<id>[^/]+)`, which takes `/chats/7` but not
    // `/chats/7/x`. `*rest` also takes slashes but needs at least one character.
    const source = path
      .replace(/[.+?^$()[\]{}|\\]/g, '\\$&')
      .replace(/:(\w+)/g, '(?<$1>[^/]+)')
      .replace(/\*(\w+)/g, '(?<$1>.+)');
    return { name, method, pattern: new RegExp(`^${source}$`), handler };
  });
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request) {
    length += chunk.length;
    // Counted while reading, so a body that is too large is never gathered whole.
    if (length > MAX_BODY_BYTES) throw new Error('The request is too large.');
    chunks.push(chunk);
  }
  const body = Buffer.concat(chunks);
  // A small packed body can unpack to a huge one, hence the second limit; beyond it `gunzipSync`
  // throws. The handler sees the unpacked bytes, though the headers still say gzip.
  return request.headers['content-encoding'] === 'gzip'
    ? gunzipSync(body, { maxOutputLength: MAX_BODY_BYTES })
    : body;
}

function applyToAnswer(answer: Answer, fault: Fault | null): Answer {
  if (fault?.effect === 'fields' && isRecord(answer.json)) {
    // Works on a copy, so an object that the handler keeps is not changed. Removal comes last: a
    // name in both `set` and `remove` is gone.
    const fields = { ...answer.json, ...fault.set };
    for (const name of fault.remove ?? []) delete fields[name];
    return { ...answer, json: fields };
  }
  if (fault?.effect === 'headers') {
    const headers = { ...answer.headers };
    for (const [name, value] of Object.entries(fault.headers)) {
      // Names of headers ignore case, so a fault for `content-type` must first clear a present
      // `Content-Type`, or both would be sent.
      for (const present of Object.keys(headers)) {
        if (present.toLowerCase() === name.toLowerCase()) delete headers[present];
      }
      if (value !== null) headers[name] = value;
    }
    return { ...answer, headers };
  }
  return answer;
}

async function writeAnswer(response: ServerResponse, answer: Answer, fault: Fault | null): Promise<void> {
  const headers = { ...answer.headers };
  let body = answer.body ?? '';
  // Compared with undefined, so that null, false and 0 still go out as JSON.
  if (answer.json !== undefined) {
    headers['Content-Type'] = 'application/json';
    body = JSON.stringify(answer.json);
  }
  const whole = typeof body === 'string' || body instanceof Uint8Array ? Buffer.from(body) : null;
  const chunks = typeof body === 'string' || body instanceof Uint8Array ? [body] : body;
  // A 204 must not carry a length. A length that is already set stays. With `cut` or `stall` the
  // full length is announced, so the client can tell that the body is short.
  if (whole && headers['Content-Length'] === undefined && answer.status !== 204) {
    headers['Content-Length'] = String(whole.length);
  }
  response.writeHead(answer.status, headers);

  // Without one of these two faults the limit is infinite and the loop sends everything.
  const limit = fault?.effect === 'cut' || fault?.effect === 'stall' ? fault.bytes : Number.POSITIVE_INFINITY;
  let sent = 0;
  for await (const chunk of chunks) {
    // Leaving the loop also closes the generator behind a stream, so its source stops when the
    // client has gone.
    if (response.destroyed) return;
    // With a limit of 15 and pieces of 10 bytes, the first goes whole and the second gives 5.
    const bytes = Buffer.from(chunk).subarray(0, limit - sent);
    sent += bytes.length;
    // `write` returns false when its buffer is full. A closed connection never drains, so waiting
    // for `drain` alone could last forever.
    if (bytes.length > 0 && !response.write(bytes))
      await Promise.race([once(response, 'drain'), once(response, 'close')]);
    if (sent < limit) continue;
    // The short wait lets the bytes already written leave before the connection breaks. A stall
    // just returns: without `end` the client goes on waiting.
    if (fault?.effect === 'cut') setTimeout(() => response.destroy(), 20);
    return;
  }
  response.end();
}

export async function serve(service: Service, port = 0, identity?: Identity): Promise<RunningService> {
  const routes = compile(service.routes);
  // One counter for the life of the service, so `times` counts across requests.
  const counter = new FaultCounter();
  // Open connections, kept for `close`.
  const sockets = new Set<Socket>();
  // Port 0 lets the system choose, so the real number is known only after listening; the check of
  // the Host header depends on it.
  let boundPort = port;

  function originHeaders(request: IncomingMessage): Record<string, string> {
    const { origin } = request.headers;
    // `Vary` goes out even without permission, because a cache must not hand the answer for one
    // origin to another.
    if (origin === undefined || !isAllowedOrigin(origin, service.allowedOrigins)) return { Vary: 'Origin' };
    const headers: Record<string, string> = { Vary: 'Origin', 'Access-Control-Allow-Origin': origin };
    if (service.exposedHeaders) headers['Access-Control-Expose-Headers'] = service.exposedHeaders;
    return headers;
  }

  function preflight(request: IncomingMessage): Answer {
    const headers = originHeaders(request);
    // No permission was given, either because the origin is refused or because there is none.
    if (!headers['Access-Control-Allow-Origin']) return { status: 403, headers };
    headers['Access-Control-Allow-Methods'] = service.allowedMethods;
    headers['Access-Control-Allow-Headers'] = service.allowedHeaders;
    if (request.headers['access-control-request-private-network'] === 'true') {
      headers['Access-Control-Allow-Private-Network'] = 'true';
    }
    return { status: 204, headers };
  }

  // The order matters: host and preflight are settled before a fault is taken, so neither uses up
  // a strike; the fault is chosen before the handler runs, since some faults replace or prevent
  // its work.
  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isLocalHost(request.headers.host, boundPort)) return writeAnswer(response, { status: 403 }, null);
    if (request.method === 'OPTIONS') return writeAnswer(response, preflight(request), null);

    const url = new URL(request.url ?? '/', `http://localhost:${boundPort}`);
    // HEAD runs the handler of GET; Node itself leaves out the body.
    const method = request.method === 'HEAD' ? 'GET' : (request.method ?? 'GET');
    const route = routes.find(
      (candidate) => candidate.method === method && candidate.pattern.test(url.pathname),
    );
    const body = await readBody(request);
    const parsed = body.length > 0 ? parseJson(body.toString('utf8')) : undefined;

    // Values from the query are text: a `where` with the number 1 matches the JSON field 1, but
    // not `?n=1`. Of a repeated name the last value counts.
    const subject = isRecord(parsed) ? parsed : Object.fromEntries(url.searchParams);
    // The strike is counted here, even if the effect then finds nothing to change, as `fields`
    // does on an answer without JSON.
    const fault = route
      ? counter.take(
          service.faults?.() ?? [],
          (candidate) =>
            (candidate.route === '*' || candidate.route === route.name) && matches(candidate.where, subject),
        )
      : null;
    // Neither answers nor closes, and the handler never runs: the client waits until it gives up.
    if (fault?.effect === 'hang') return;
    if (fault?.effect === 'delay') await delay(fault.ms);

    const answer = applyToAnswer(await answerOf(route, fault, { request, method, url, body, parsed }), fault);
    // The handler has finished by now, so its work stands although the client never hears of it.
    if (fault?.effect === 'lose-answer') {
      response.destroy();
      return;
    }
    await writeAnswer(
      response,
      { ...answer, headers: { ...originHeaders(request), ...answer.headers } },
      fault,
    );
  }

  async function answerOf(
    route: CompiledRoute | undefined,
    fault: Fault | null,
    from: { request: IncomingMessage; method: string; url: URL; body: Buffer; parsed: unknown },
  ): Promise<Answer> {
    if (!route) return failure(404, 'Not found');
    if (fault?.effect === 'answer') {
      const { status, headers, json, body } = fault;
      return { status, headers, json, body };
    }
    if (fault?.effect === 'bad-gateway') {
      return text('<html><body><h1>502 Bad Gateway</h1></body></html>', 'text/html', 502);
    }
    // Decoding comes after matching, so an encoded slash stays within its part: `/chats/a%2Fb`
    // gives the id `a/b`. A malformed sequence such as `%zz` throws and ends as a 500.
    const params = Object.entries(route.pattern.exec(from.url.pathname)?.groups ?? {});
    return route.handler({
      method: from.method,
      url: from.url,
      params: Object.fromEntries(params.map(([name, value]) => [name, decodeURIComponent(value)])),
      headers: from.request.headers,
      body: from.body,
      json: from.parsed,
    });
  }

  const onRequest = (request: IncomingMessage, response: ServerResponse) => {
    handle(request, response).catch((error) => {
      // Once the headers are out the status can't change, so only a broken connection can tell the
      // client of the failure.
      if (response.headersSent) response.destroy();
      else {
        // The origin headers are needed here too, or an allowed page could not read the error.
        const answer = { ...failure(500, errorMessage(error)), headers: originHeaders(request) };
        writeAnswer(response, answer, null).catch(() => response.destroy());
      }
    });
  };

  const plain = createHttpServer(onRequest);
  if (service.upgrade) plain.on('upgrade', service.upgrade);
  // With an identity the plain server doesn't listen itself; it gets its sockets from the one in
  // front.
  const front: Server = identity ? serveBoth(plain, identity, onRequest) : plain;
  front.on('connection', (socket: Socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });

  front.listen(port, '127.0.0.1');
  // `once` rejects on an error event, so a port already taken makes `serve` fail instead of wait.
  await once(front, 'listening');
  const address = front.address();
  if (address && typeof address === 'object') boundPort = address.port;
  return {
    port: boundPort,
    origin: `http://localhost:${boundPort}`,
    close() {
      // `close` waits for open connections to end, and a stream of events or a hanging request
      // might never do so.
      for (const socket of sockets) socket.destroy();
      return new Promise((resolve) => front.close(() => resolve()));
    },
  };
}

/** One port for both schemes: the first byte of a TLS connection is always 22. */
function serveBoth(
  plain: ReturnType<typeof createHttpServer>,
  identity: Identity,
  onRequest: (request: IncomingMessage, response: ServerResponse) => void,
): Server {
  const secure = createHttpsServer({ key: identity.key, cert: identity.certificate }, onRequest);
  return createNetServer((socket) => {
    // An error before the socket is handed over would otherwise have no listener and end the
    // process.
    socket.on('error', () => socket.destroy());
    socket.once('data', (first) => {
      // The first bytes were read only to choose the server, so they go back into the stream. The
      // socket rests until the chosen server has attached its listeners, and flows again on the
      // next tick.
      socket.pause();
      socket.unshift(first);
      // A plain `GET` begins with 71, the letter G, and so goes to the HTTP server.
      (first[0] === 22 ? secure : plain).emit('connection', socket);
      process.nextTick(() => socket.resume());
    });
  });
}
