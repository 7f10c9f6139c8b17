/** Which connections give way when there are more than a program has room for. */
import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { totalmem } from 'node:os';
import { networkOf } from './address-block.ts';
import { HeldBytes, type HeldPart } from './held-bytes.ts';
import type { Owner } from './owner-tree.ts';

/** Of the descriptors; the rest is for files, and for what the program itself opens. */
const [FOR_STRANGERS, FOR_KNOWN] = [1 / 4, 5 / 8];
/** Of the memory, for either. */
const SHARE_OF_MEMORY = 1 / 4;
/** With TLS, and what a stranger has begun to send; that of somebody known is counted by itself. */
const [STRANGER_BYTES, KNOWN_BYTES] = [64 * 1024, 16 * 1024];

/** Nothing else tells how many the system allows. */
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

/** How a connection of a stranger is told who uses it. */
const strangers = new WeakMap<object, (user?: Owner) => void>();

/** From now on the connection counts for this user, and no longer among those of strangers. */
export function vouchFor(socket: object, user: Owner): void {
  strangers.get(socket)?.(user);
}

/** Descriptors and memory are the process's, whatever ports it opens. */
const ofStrangers = placesFor(roomFor(FOR_STRANGERS, STRANGER_BYTES));
const ofKnown = placesFor(roomFor(FOR_KNOWN, KNOWN_BYTES));

/** Those of one port. */
export function createConnections(maxStrangers?: number, maxKnown?: number) {
  const open = new Map<Socket, HeldPart>();
  /** Of strangers, what TLS hides: the two sides of it share nothing but their addresses. */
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

  /** One listener for all: tens of thousands of idle connections may be open. */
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
    /** `inner` is what the program sees of the connection, as TLS has it. */
    alias(inner: Socket): void {
      const outer = byName.get(nameOf(inner));
      if (!outer) return;
      strangers.set(inner, (user) => {
        strangers.delete(inner);
        strangers.get(outer)?.(user);
      });
    },
    /** Ends them all. */
    cut(): void {
      for (const socket of open.keys()) socket.destroy();
    },
  };
}
