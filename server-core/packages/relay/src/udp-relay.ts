/** Passes the datagrams of a call from one leg to the other when they can't reach each other directly. */
import { every } from '@tarvesk/basics';
import { addressBlock } from '@tarvesk/basics/address-block';
import { isMain } from '@tarvesk/platform';
import { isQuicLike, UDP_RELAY_PORT } from '@tarvesk/transport';
import { openUdpSocket, sameAddress, type UdpAddress } from '@tarvesk/transport/server';
import { runUdpService, type UdpServiceOptions } from './programs.ts';

export const PAIR_TTL_MS = 60_000;

const SWEEP_MS = 30_000;
/** Anybody can name new connections, and answer them himself. */
const MAX_PAIRS = 50_000;
/** Of one network: more calls at once than a village has. */
const MAX_FROM_NETWORK = 1000;
/** Legs knock every second: one that does not has changed networks, and its new address takes the place. */
const SILENT_MS = 5000;

interface Leg extends UdpAddress {
  heardAt: number;
}

export interface Pair {
  /** The network that named the connection. */
  readonly from: string;
  a: Leg;
  b: Leg | null;
  /** The last datagram of the connection, also one that was dropped. */
  at: number;
}

interface UdpRelayOptions extends UdpServiceOptions {
  readonly now?: () => number;
  readonly maxPairs?: number;
  readonly maxFromNetwork?: number;
}

export async function createUdpRelay({
  port = UDP_RELAY_PORT,
  host = '0.0.0.0',
  log = console.log,
  now = () => performance.now(),
  maxPairs = MAX_PAIRS,
  maxFromNetwork = MAX_FROM_NETWORK,
}: UdpRelayOptions = {}) {
  const pairs = new Map<string, Pair>();
  /** The ids that each network named, the oldest first. */
  const named = new Map<string, Set<string>>();
  /** Those with one leg, the oldest first. */
  const halfOpen = new Set<string>();
  let sweptAt = Number.NEGATIVE_INFINITY;

  function forget(id: string): void {
    const from = pairs.get(id)?.from ?? '';
    const ids = named.get(from);
    if (ids?.delete(id) && ids.size === 0) named.delete(from);
    pairs.delete(id);
    halfOpen.delete(id);
  }

  const isSilent = (id: string, forMs: number): boolean => now() - (pairs.get(id)?.at ?? 0) > forMs;

  /** Whoever has nobody to talk to gives way first, then whoever is silent; calls under way never do. */
  function makeRoom(from: string): boolean {
    const own = named.get(from);
    if (own && own.size >= maxFromNetwork) {
      const idle = own.values().find((id) => halfOpen.has(id) || isSilent(id, SILENT_MS));
      if (idle === undefined) return false;
      forget(idle);
    }
    if (pairs.size < maxPairs) return true;
    for (const oldest of halfOpen.values().take(1)) forget(oldest);
    if (pairs.size >= maxPairs && now() - sweptAt > SILENT_MS) {
      sweptAt = now();
      for (const id of pairs.keys()) if (isSilent(id, SILENT_MS)) forget(id);
    }
    return pairs.size < maxPairs;
  }

  function begin(id: string, { address, port }: UdpAddress): void {
    const from = addressBlock(address);
    if (!makeRoom(from)) return;
    pairs.set(id, { from, a: { address, port, heardAt: now() }, b: null, at: now() });
    named.set(from, (named.get(from) ?? new Set()).add(id));
    halfOpen.add(id);
  }

  /** The sender's place; null when two others hold the connection. */
  function placeOf(from: UdpAddress, { a, b }: Pair): 'a' | 'b' | null {
    if (sameAddress(a, from)) return 'a';
    if (!b || sameAddress(b, from)) return 'b';
    const quieter = a.heardAt < b.heardAt ? 'a' : 'b';
    return now() - Math.min(a.heardAt, b.heardAt) > SILENT_MS ? quieter : null;
  }

  const socket = await openUdpSocket(
    (datagram, from) => {
      // Forged datagrams could make relays each other's callers, and one would go round among them for ever.
      const isFromRelay = from.port === UDP_RELAY_PORT || from.port === socket.port;
      if (!isQuicLike(datagram) || isFromRelay) return;
      const id = datagram.toString('latin1', 1, 9);
      const pair = pairs.get(id);
      if (!pair) {
        begin(id, from);
        return;
      }
      pair.at = now();
      const place = placeOf(from, pair);
      if (!place) return;
      pair[place] = { address: from.address, port: from.port, heardAt: pair.at };
      const other = place === 'a' ? pair.b : pair.a;
      if (!other) return;
      halfOpen.delete(id);
      socket.send(datagram, other);
    },
    { port, host },
  );
  const sweep = every('udp-relay', SWEEP_MS, () => {
    for (const id of pairs.keys()) if (isSilent(id, PAIR_TTL_MS)) forget(id);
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
