import { once } from 'node:events';
import { createServer } from 'node:net';

/** Below the ports that the system itself hands out: there, any connection could take the port before its user does. */
const [FIRST, COUNT] = [20_000, 12_000];

/** A port for a program that starts soon. */
export async function findFreePort(): Promise<number> {
  for (;;) {
    const port = FIRST + Math.floor(Math.random() * COUNT);
    const server = createServer();
    const isFree = once(server.listen(port, '127.0.0.1'), 'listening').then(
      () => true,
      () => false,
    );
    if (!(await isFree)) continue;
    await new Promise((resolve) => server.close(resolve));
    return port;
  }
}
