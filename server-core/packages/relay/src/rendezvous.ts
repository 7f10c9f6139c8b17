/** Tells a client from which address its datagrams arrive, so that its peer can reach it there. */
import { isMain } from '@tarvesk/platform';
import {
  INNER_PROBE,
  INNER_PROBE_ACK,
  isQuicLike,
  quicInnerType,
  REFLECTOR_PORT,
  wrapQuic,
} from '@tarvesk/transport';
import { addressText, openUdpSocket } from '@tarvesk/transport/server';
import { runUdpService, type UdpServiceOptions } from './programs.ts';

export async function createRendezvous({
  port = REFLECTOR_PORT,
  host = '0.0.0.0',
  log = console.log,
}: UdpServiceOptions = {}) {
  const socket = await openUdpSocket(
    (datagram, from) => {
      // Whatever isn't a probe is dropped without an answer. The answer itself has another inner
      // type, so a reflector that receives one stays silent, and two of them can't keep each other
      // busy.
      if (!isQuicLike(datagram) || quicInnerType(datagram) !== INNER_PROBE) return;
      const [connId, packetNumber] = [datagram.subarray(1, 9), datagram.readUInt16BE(9)];
      // The answer repeats the connection id (bytes 1 to 8) and the packet number (bytes 9 and
      // 10), by which the client can match it to its probe.
      socket.send(wrapQuic(connId, packetNumber, INNER_PROBE_ACK, Buffer.from(addressText(from))), from);
    },
    { port, host },
  );
  log(`[rendezvous] UDP reflect (наш STUN) слушает :${socket.port}`);
  return { socket, port: socket.port, close: socket.close };
}

if (isMain(import.meta.url))
  await runUdpService('rendezvous', 'TARVESK_RENDEZVOUS_PORT', REFLECTOR_PORT, createRendezvous);
