/** Finds ports for servers in tests and measurements. */
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer, Server as HttpServer, type RequestListener } from 'node:http';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * The folder with a file for each port that a test has taken. While the test's server is down, no other test may use the port.
 */
const TAKEN = join(tmpdir(), 'tarvesk-test-ports');
const own = new Set<string>();
process.once('exit', () => {
  for (const file of own) rmSync(file, { force: true });
});

/**
 * Free ports for servers that must know theirs before they open it. The system gives none of these to outgoing connections, so
 * a server that was killed finds its port free again.
 */
export async function freePorts(count: number): Promise<number[]> {
  const ports = new Set<number>();
  while (ports.size < count) ports.add(await freePort());
  return [...ports];
}

export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(12_000, 32_000);
    if (take(port) && (await isFree(port))) return port;
  }
}

function take(port: number): boolean {
  mkdirSync(TAKEN, { recursive: true });
  const file = join(TAKEN, String(port));
  try {
    writeFileSync(file, '', { flag: 'wx' });
  } catch {
    return false;
  }
  own.add(file);
  return true;
}

export async function isFree(port: number): Promise<boolean> {
  const probe = createServer();
  try {
    await once(probe.listen(port), 'listening');
  } catch {
    return false;
  }
  await once(probe.close(), 'close');
  return true;
}

/** Opens the server to this machine only, on a free port, and returns the port. */
export async function listen(server: Server): Promise<number> {
  // Connections stay open for long, as with the real programs. On a busy machine an idle one would close under the next
  // request.
  if (server instanceof HttpServer) server.keepAliveTimeout = 75_000;
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('no port');
  return address.port;
}

/** Starts an HTTP server that ends with the test, also while it answers. Returns its address. */
export async function serve(t: { after(end: () => void): void }, answer: RequestListener): Promise<string> {
  const server = createHttpServer(async (req, res) => {
    try {
      await answer(req, res);
    } catch {
      res.destroy();
    }
  });
  t.after(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${await listen(server)}`;
}
