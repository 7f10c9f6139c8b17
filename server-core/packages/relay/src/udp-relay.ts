/** Passes the datagrams of a call between two participants who can't reach each other directly. */
import { every } from '@tarvesk/basics';
import { isMain } from '@tarvesk/platform';
import { isQuicLike, UDP_RELAY_PORT } from '@tarvesk/transport';
import { openUdpSocket, sameAddress, type UdpAddress } from '@tarvesk/transport/server';
import { runUdpService, type UdpServiceOptions } from './programs.ts';

export const PAIR_TTL_MS = 60_000;

const SWEEP_MS = 30_000;
/** The most connections that are remembered. The oldest is forgotten first, and begins anew with its next datagrams. */
const MAX_PAIRS = 50_000;
/**
 * Clients send every second. One that is silent for so long has changed networks, and a new address takes its place.
 */
const SILENT_MS = 5000;

interface Leg extends UdpAddress {
  heardAt: number;
}

export interface Pair {
  a: Leg;
  b: Leg | null;
  /** When the last datagram of the connection came, even if it was dropped. */
  at: number;
}

interface UdpRelayOptions extends UdpServiceOptions {
  readonly now?: () => number;
}

export async function createUdpRelay({
  port = UDP_RELAY_PORT,
  host = '0.0.0.0',
  log = console.log,
  now = () => performance.now(),
}: UdpRelayOptions = {}) {
  const pairs = new Map<string, Pair>();

  /** Which of the two participants has sent a datagram. Null when the connection belongs to two others. */
  function placeOf(from: UdpAddress, { a, b }: Pair): 'a' | 'b' | null {
    if (sameAddress(a, from)) return 'a';
    if (!b || sameAddress(b, from)) return 'b';
    const quieter = a.heardAt < b.heardAt ? 'a' : 'b';
    return now() - Math.min(a.heardAt, b.heardAt) > SILENT_MS ? quieter : null;
  }

  const socket = await openUdpSocket(
    (datagram, from) => {
      // Datagrams from relays are dropped. A forged one could name another relay as its sender, and the two relays
      // would pass it to each other for ever.
      const isFromRelay = from.port === UDP_RELAY_PORT || from.port === socket.port;
      if (!isQuicLike(datagram) || isFromRelay) return;
      const id = datagram.toString('latin1', 1, 9);
      const pair = pairs.get(id);
      if (!pair) {
        if (pairs.size >= MAX_PAIRS) for (const oldest of pairs.keys().take(1)) pairs.delete(oldest);
        pairs.set(id, { a: { ...from, heardAt: now() }, b: null, at: now() });
        return;
      }
      pair.at = now();
      const place = placeOf(from, pair);
      if (!place) return;
      pair[place] = { address: from.address, port: from.port, heardAt: pair.at };
      const other = place === 'a' ? pair.b : pair.a;
      if (other) socket.send(datagram, other);
    },
    { port, host },
  );
  const sweep = every('udp-relay', SWEEP_MS, () => {
    for (const [id, { at }] of pairs) if (now() - at > PAIR_TTL_MS) pairs.delete(id);
  });
  log(`[udp-relay] UDP-ретранслятор медиа слушает :${socket.port}`);
  return {
    socket,
    port: socket.port,
    pairs: pairs as ReadonlyMap<string, Pair>,
    close() {
      sweep.stop();
      socket.close();
    },
  };
}

if (isMain(import.meta.url))
  await runUdpService('udp-relay', 'TARVESK_UDP_RELAY_PORT', UDP_RELAY_PORT, createUdpRelay);
