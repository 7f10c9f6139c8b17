/**
 * Bounds the open connections of a program. When there are too many, the user or network that has most of them loses one.
 */
import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { totalmem } from 'node:os';
import { networkOf } from './address-block.ts';
import { HeldBytes, type HeldPart } from './held-bytes.ts';
import type { Owner } from './owner-tree.ts';

/**
 * The shares of the system's file descriptors that connections of strangers and of known users may take. The rest is
 * for files, and for connections that the program itself opens.
 */
const [FOR_STRANGERS, FOR_KNOWN] = [1 / 4, 5 / 8];
/** The share of the machine's memory that connections of strangers may take. Those of known users may take as much again. */
const SHARE_OF_MEMORY = 1 / 4;
/**
 * The memory that one TLS connection takes. For a stranger this includes a request that has come in part; for known
 * users `memory` counts those.
 */
const [STRANGER_BYTES, KNOWN_BYTES] = [64 * 1024, 16 * 1024];

/** How many file descriptors the system allows this process. Node has no function that tells. */
function maxDescriptors(): number {
  try {
    const [, limit] = /^Max open files +(\d+)/m.exec(readFileSync('/proc/self/limits', 'utf8')) ?? [];
    return Number(limit) || Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

const placesFor = (most: number): HeldBytes<Socket> => new HeldBytes(most, (socket) => socket.destroy());
const roomFor = (share: number, bytes: number): number =>
  Math.min(maxDescriptors() * share, (totalmem() * SHARE_OF_MEMORY) / bytes);

/** For each connection of a stranger, the function to call once its user is known or it has closed. */
const strangers = new WeakMap<object, (user?: Owner) => void>();

/** Counts a connection as this user's from now on, and no longer as a stranger's. */
export function vouchFor(socket: object, user: Owner): void {
  strangers.get(socket)?.(user);
}

/** All ports share these two limits: descriptors and memory belong to the process. */
const ofStrangers = placesFor(roomFor(FOR_STRANGERS, STRANGER_BYTES));
const ofKnown = placesFor(roomFor(FOR_KNOWN, KNOWN_BYTES));

/** Counts the connections of one port. */
export function createConnections(maxStrangers?: number, maxKnown?: number) {
  const open = new Map<Socket, HeldPart>();
  /** Raw connections of strangers by remote address and port, by which the raw one below a TLS socket is found. */
  const byName = new Map<string, Socket>();
  const forStrangers = maxStrangers === undefined ? ofStrangers : placesFor(maxStrangers);
  const forKnown = maxKnown === undefined ? ofKnown : placesFor(maxKnown);
  const nameOf = ({ remoteAddress, remotePort }: Socket) => `${remoteAddress} ${remotePort}`;

  function count(socket: Socket, places: HeldBytes<Socket>, owner: Owner): void {
    open.get(socket)?.end();
    const place = places.hold(owner, socket);
    open.set(socket, place);
    place.set(1);
  }

  /** One listener serves all connections: tens of thousands of idle ones may be open, and each listener takes memory. */
  function onClose(this: Socket): void {
    strangers.get(this)?.();
    open.get(this)?.end();
    open.delete(this);
  }

  return {
    add(socket: Socket): void {
      const name = nameOf(socket);
      byName.set(name, socket);
      strangers.set(socket, (user) => {
        strangers.delete(socket);
        if (byName.get(name) === socket) byName.delete(name);
        if (user) count(socket, forKnown, user);
      });
      socket.on('close', onClose);
      count(socket, forStrangers, networkOf(socket.remoteAddress ?? ''));
    },
    /** Has `vouchFor` take a TLS socket for the raw connection below it, since programs see only the TLS socket. */
    alias(inner: Socket): void {
      const outer = byName.get(nameOf(inner));
      if (!outer) return;
      strangers.set(inner, (user) => {
        strangers.delete(inner);
        strangers.get(outer)?.(user);
      });
    },
    /** Ends all connections. */
    cut(): void {
      for (const socket of open.keys()) socket.destroy();
    },
  };
}
