/** The port on which a node looks like any website. In its tunnel each frame is a whole request or a whole answer. */
import type { Server } from 'node:http';
import { join } from 'node:path';
import { duplexPair } from 'node:stream';
import { errorMessage } from '@tarvesk/basics';
import { utf8 } from '@tarvesk/crypto/bytes';
import { isLoopback, Pieces } from '@tarvesk/platform';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { MAX_FRAME } from '@tarvesk/transport';
import { createStealthServer, type StealthContext } from '@tarvesk/transport/server';
import type { NodeSettings } from '../settings.ts';

const NO_ANSWER = utf8('HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n');
/** The bytes that the tunnel adds to an answer. */
const FRAME_OVERHEAD = 128;
/** The most requests that one client may have open. Each may take 16 MiB of memory. */
const MOST_OPEN = 8;

/**
 * Opens a connection to the node's server inside this process, under the address of the tunnel's client. The address of
 * this machine is never used, since it would open the operator's pages.
 */
function connectInside(node: Server, clientAddress = '') {
  const [near, far] = duplexPair();
  const remoteAddress = isLoopback(clientAddress) ? 'stealth' : clientAddress;
  node.emit('connection', Object.assign(far, { remoteAddress }));
  return near;
}

/** Passes a request to the node, and the answer back. The answer ends when the node closes the connection. */
function relay(
  server: Server,
  payload: Uint8Array,
  reply: (bytes: Uint8Array) => void,
  ctx: StealthContext,
): void {
  const open = Number(ctx.openRequests ?? 0);
  if (open >= MOST_OPEN) {
    ctx.socket.destroy();
    return;
  }
  ctx.openRequests = open + 1;

  const answer = new Pieces();
  let length = 0;
  const node = connectInside(server, ctx.socket.remoteAddress);
  const finish = (bytes: Uint8Array) => {
    node.destroy();
    reply(bytes);
  };
  const hangUp = () => node.destroy();
  ctx.socket.once('close', hangUp);
  node.on('data', (chunk: Buffer) => {
    length += chunk.length;
    if (length > MAX_FRAME - FRAME_OVERHEAD) finish(NO_ANSWER);
    else answer.add(chunk);
  });
  node.once('end', () => finish(answer.whole()));
  node.once('error', () => finish(NO_ANSWER));
  node.once('close', () => {
    ctx.openRequests = Number(ctx.openRequests) - 1;
    ctx.socket.off('close', hangUp);
  });
  node.write(payload);
}

/** Opens the port and returns the function that closes it. A failure is logged, and the node runs without the port. */
export function openStealthPort(
  node: Server,
  { stealth, host, port, dataDir }: Pick<NodeSettings, 'stealth' | 'host' | 'port' | 'dataDir'>,
  log: (line: string) => void,
): () => void {
  try {
    const tls = tlsPair(process.env.TARVESK_TLS_DIR || ensureOwnCert(join(dataDir, 'tls')) || undefined);
    const front = createStealthServer({
      psk: stealth.psk,
      tls,
      onFrame: (payload, reply, ctx) => relay(node, payload, reply, ctx),
    });
    front.on('error', (error) => log(`[deaddrop] стелс-фронт ошибка: ${errorMessage(error)}`));
    front.listen(stealth.port, host, () =>
      log(`[deaddrop] 🥷 стелс-фронт (TLS) слушает :${stealth.port} → узел на :${port}`),
    );
    return front.end;
  } catch (error) {
    log(`[deaddrop] стелс-фронт не запущен: ${errorMessage(error)}`);
    return () => {};
  }
}
