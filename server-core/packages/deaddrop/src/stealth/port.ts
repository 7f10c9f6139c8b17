/** The port on which the node looks like any website. */
import type { Server } from 'node:http';
import { join } from 'node:path';
import { duplexPair } from 'node:stream';
import type { TLSSocket } from 'node:tls';
import { errorMessage } from '@tarvesk/basics';
import { isLoopback } from '@tarvesk/platform';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import type { NodeSettings } from '../settings.ts';
import { createStealthFront } from './front.ts';

/**
 * Hands the node's own server a connection that has the address of the tunnel's client. It never counts as one from this
 * machine, where the operator sits.
 */
function connectInside(node: Server, clientAddress: string) {
  const [near, far] = duplexPair();
  const remoteAddress = isLoopback(clientAddress) ? 'stealth' : clientAddress;
  node.emit('connection', Object.assign(far, { remoteAddress }));
  return near;
}

/** Gives what closes it. A failure is told, and the node runs without it. */
export function openStealthPort(
  node: Server,
  { stealth, host, port, dataDir }: Pick<NodeSettings, 'stealth' | 'host' | 'port' | 'dataDir'>,
  log: (line: string) => void,
): () => void {
  try {
    const tls = tlsPair(process.env.TARVESK_TLS_DIR || ensureOwnCert(join(dataDir, 'tls')) || undefined);
    const front = createStealthFront({
      psk: stealth.psk,
      tls,
      connect: (clientAddress) => connectInside(node, clientAddress),
    });
    front.on('error', (error) => log(`[deaddrop] стелс-фронт ошибка: ${errorMessage(error)}`));
    front.listen(stealth.port, host, () =>
      log(`[deaddrop] 🥷 стелс-фронт (TLS) слушает :${stealth.port} → узел на :${port}`),
    );
    const tunnels = new Set<TLSSocket>();
    front.on('secureConnection', (tunnel) => {
      tunnels.add(tunnel);
      tunnel.once('close', () => tunnels.delete(tunnel));
    });
    return () => {
      front.close();
      // Clients keep them open for good.
      for (const tunnel of tunnels) tunnel.destroy();
    };
  } catch (error) {
    log(`[deaddrop] стелс-фронт не запущен: ${errorMessage(error)}`);
    return () => {};
  }
}
