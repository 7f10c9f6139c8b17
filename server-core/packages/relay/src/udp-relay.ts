/** Passes the datagrams of a call from one leg to the other when they can't reach each other directly. */
import { every, HeldBytes, type HeldPart } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { isMain } from '@tarvesk/platform';
import { isQuicLike, UDP_RELAY_PORT } from '@tarvesk/transport';
import { openUdpSocket, sameAddress, type UdpAddress } from '@tarvesk/transport/server';
import { runUdpService, type UdpServiceOptions } from './programs.ts';

export const PAIR_TTL_MS = 60_000;

const SWEEP_MS = 30_000;
/** The most calls, and also the most connections with one leg: strangers who open the latter displace no calls. */
const MAX_PAIRS = 25_000;
/** Clients send every second. A silent one has changed networks, and a new address takes its place. */
const SILENT_MS = 5000;

interface Leg extends UdpAddress {
  heardAt: number;
}

export interface Pair {
  /** The connection's place. It counts for the network that opened it. */
  place: HeldPart;
  a: Leg;
  b: Leg | null;
  /** Whether both legs have sent something. */
  isCall: boolean;
  /** The last datagram of the connection, also one that was dropped. */
  at: number;
}

interface UdpRelayOptions extends UdpServiceOptions {
  readonly now?: () => number;
  readonly maxPairs?: number;
}

export async function createUdpRelay({
  port = UDP_RELAY_PORT,
  host = '0.0.0.0',
  log = console.log,
  now = () => performance.now(),
  maxPairs = MAX_PAIRS,
}: UdpRelayOptions = {}) {
  const pairs = new Map<string, Pair>();
  const halfOpen = new HeldBytes(maxPairs, forget);
  const calls = new HeldBytes(maxPairs, forget);

  function forget(id: string): void {
    pairs.get(id)?.place.end();
    pairs.delete(id);
  }

  /** When all places are taken, the network that has most of them loses its oldest. */
  function placeAmong(places: HeldBytes<string>, id: string, { address }: UdpAddress): HeldPart {
    const place = places.hold(networkOf(address), id);
    place.set(1);
    return place;
  }

  /** Which leg the sender is. Null when two others hold the connection. */
  function placeOf(from: UdpAddress, { a, b }: Pair): 'a' | 'b' | null {
    if (sameAddress(a, from)) return 'a';
    if (!b || sameAddress(b, from)) return 'b';
    const quieter = a.heardAt < b.heardAt ? 'a' : 'b';
    return now() - Math.min(a.heardAt, b.heardAt) > SILENT_MS ? quieter : null;
  }

  const socket = await openUdpSocket(
    (datagram, from) => {
      // A forged datagram could name another relay as its sender. The two would pass it to each other for ever.
      const isFromRelay = from.port === UDP_RELAY_PORT || from.port === socket.port;
      if (!isQuicLike(datagram) || isFromRelay) return;
      const id = datagram.toString('latin1', 1, 9);
      const pair = pairs.get(id);
      if (!pair) {
        const place = placeAmong(halfOpen, id, from);
        pairs.set(id, { place, a: { ...from, heardAt: now() }, b: null, isCall: false, at: now() });
        return;
      }
      pair.at = now();
      const place = placeOf(from, pair);
      if (!place) return;
      pair[place] = { address: from.address, port: from.port, heardAt: pair.at };
      const other = place === 'a' ? pair.b : pair.a;
      if (!other) return;
      if (!pair.isCall) {
        pair.isCall = true;
        pair.place.end();
        pair.place = placeAmong(calls, id, pair.a);
      }
      socket.send(datagram, other);
    },
    { port, host },
  );
  const sweep = every('udp-relay', SWEEP_MS, () => {
    for (const [id, { at }] of pairs) if (now() - at > PAIR_TTL_MS) forget(id);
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
