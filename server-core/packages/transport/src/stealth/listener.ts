/** The TLS side that all stealth listeners share, and the bounds on strangers who have not shown the key yet. */
import { createServer, type TLSSocket } from 'node:tls';
import { networkOf } from '@tarvesk/basics/address-block';
import { createConnections, vouchFor } from '@tarvesk/basics/connections';
import { holdMemory } from '@tarvesk/basics/memory';

export interface TlsPair {
  readonly key: string | Uint8Array;
  readonly cert: string | Uint8Array;
}

/** What a program tells the listener about one connection. */
export interface Place {
  /** To be called once the caller has shown the key, or joined a call. Otherwise the connection ends after a minute. */
  admit(): void;
  /** Notes how much memory the connection's unfinished frame takes up. */
  hold(bytes: number): void;
}

interface ListenerOptions {
  readonly tls: TlsPair;
  serve(socket: TLSSocket, place: Place): void;
  readonly admitWithinMs?: number | undefined;
  readonly maxStrangers?: number | undefined;
}

const HANDSHAKE_MS = 10_000;
const ADMIT_WITHIN_MS = 60_000;
/** How much an unfinished frame may hold in memory before its caller is admitted. No honest first frame needs more. */
const BEFORE_ADMITTED = 16 * 1024;
/**
 * After this time the system asks a silent caller whether it is still there. A phone that has lost its network never
 * closes its connection.
 */
const SILENT_MS = 30_000;

export function createStealthListener({
  tls: { key, cert },
  serve,
  admitWithinMs = ADMIT_WITHIN_MS,
  maxStrangers,
}: ListenerOptions) {
  const pem = (part: string | Uint8Array) => (typeof part === 'string' ? part : Buffer.from(part));
  const connections = createConnections(maxStrangers);
  const server = createServer(
    {
      key: pem(key),
      cert: pem(cert),
      minVersion: 'TLSv1.2',
      handshakeTimeout: HANDSHAKE_MS,
      keepAlive: true,
      keepAliveInitialDelay: SILENT_MS,
      noDelay: true,
    },
    (socket) => {
      connections.alias(socket);
      let isAdmitted = false;
      const deadline = setTimeout(() => socket.destroy(), admitWithinMs);
      deadline.unref();
      const network = networkOf(socket.remoteAddress ?? '');
      const frame = holdMemory('strangers', network, () => socket.destroy());
      const admit = () => {
        isAdmitted = true;
        clearTimeout(deadline);
        vouchFor(socket, network);
      };
      // A broken connection closes by itself.
      socket.on('error', () => {});
      socket.on('close', () => {
        clearTimeout(deadline);
        frame.end();
      });
      const hold = (bytes: number) => {
        if (!isAdmitted && bytes > BEFORE_ADMITTED) socket.destroy();
        else frame.set(bytes);
      };
      serve(socket, { admit, hold });
    },
  );
  // Connections count from before the TLS handshake, which some callers never begin.
  server.on('connection', connections.add);
  server.on('tlsClientError', (_, socket) => socket.destroy());
  /** Closes the port and all its connections, since clients keep theirs open for good. */
  const end = () => {
    server.close();
    connections.cut();
  };
  return Object.assign(server, { end });
}

/** Answers a caller with a web page, and ignores whatever else the caller sends. */
export function showDecoy(socket: TLSSocket, page: Uint8Array): void {
  socket.removeAllListeners('data');
  // The caller's bytes are read all the same: otherwise the system would cut off the end of the page.
  socket.resume();
  socket.end(page);
}
