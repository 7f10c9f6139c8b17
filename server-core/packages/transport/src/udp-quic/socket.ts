/** A UDP socket that sends to literal addresses only, and never fails over a datagram. */
import { createSocket, type RemoteInfo } from 'node:dgram';
import type { UdpAddress } from './address.ts';

export interface UdpSocket {
  readonly port: number;
  send(datagram: Uint8Array, to: UdpAddress): void;
  close(): void;
}

/** The system keeps datagrams here while the program is busy. The usual size holds 10 ms of a busy relay. */
const RECEIVE_BYTES = 4 * 1024 * 1024;

/** Opens a socket. Fails when the port can't be had. Later errors concern single datagrams, and the socket goes on. */
export async function openUdpSocket(
  onDatagram: (datagram: Buffer, from: RemoteInfo) => void,
  { port = 0, host = '0.0.0.0' }: { readonly port?: number; readonly host?: string } = {},
): Promise<UdpSocket> {
  const socket = createSocket({ type: 'udp4', lookup: (address, _, done) => done(null, address, 4) });
  const bound = Promise.withResolvers<void>();
  socket.on('error', bound.reject);
  socket.on('message', (datagram, from) => {
    // Port 0 shows that the sender is forged, and an answer to it would fail.
    if (from.port === 0) return;
    try {
      onDatagram(datagram, from);
    } catch {
      // A datagram that can't be read, as from a stranger, doesn't end the socket.
    }
  });
  socket.bind(port, host, bound.resolve);
  try {
    await bound.promise;
  } catch (error) {
    // Closes the socket, since callers open a new one as long as the port is taken.
    socket.close();
    throw error;
  }

  try {
    socket.setRecvBufferSize(RECEIVE_BYTES);
  } catch {
    // The system allows no larger size than its own.
  }

  let open = true;
  return {
    port: socket.address().port,
    send(datagram, { address, port: to }) {
      if (open) socket.send(datagram, to, address, () => {});
    },
    close() {
      if (!open) return;
      open = false;
      socket.close();
    },
  };
}
