/** Which connections give way when strangers open more than a program has room for. */
import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { totalmem } from 'node:os';
import { networkOf } from './address-block.ts';
import { createHeldBytes } from './held-bytes.ts';

/** Of the descriptors and of the memory, for connections that nobody known has used. */
const SHARE_OF_DESCRIPTORS = 1 / 2;
const SHARE_OF_MEMORY = 1 / 4;
/** With TLS, and what its caller has begun to send. */
const CONNECTION_BYTES = 64 * 1024;

/** Nothing else tells how many the system allows. */
function maxDescriptors(): number {
  try {
    const [, limit] = /^Max open files +(\d+)/m.exec(readFileSync('/proc/self/limits', 'utf8')) ?? [];
    return Number(limit) || Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

const roomForStrangers = (): number =>
  Math.min(maxDescriptors() * SHARE_OF_DESCRIPTORS, (totalmem() * SHARE_OF_MEMORY) / CONNECTION_BYTES);

/** How a connection is told that somebody known uses it. */
const strangers = new WeakMap<object, () => void>();

/** The connection no longer counts among those of strangers. */
export function vouchFor(socket: object): void {
  strangers.get(socket)?.();
}

/** Descriptors and memory are the process's, whatever ports it opens. */
const ofAllPorts = createHeldBytes(roomForStrangers());

export function createConnections(maxStrangers?: number) {
  const open = new Set<Socket>();
  /** Of strangers, what TLS hides: the two sides of it share nothing but their addresses. */
  const byName = new Map<string, Socket>();
  const places = maxStrangers === undefined ? ofAllPorts : createHeldBytes(maxStrangers);
  const nameOf = ({ remoteAddress, remotePort, localPort }: Socket) =>
    `${remoteAddress} ${remotePort} ${localPort}`;

  /** One listener for all: tens of thousands of idle connections may be open. */
  function onClose(this: Socket): void {
    vouchFor(this);
    open.delete(this);
  }

  return {
    add(socket: Socket): void {
      const name = nameOf(socket);
      const place = places.hold(networkOf(socket.remoteAddress ?? ''), () => socket.destroy());
      open.add(socket);
      byName.set(name, socket);
      strangers.set(socket, () => {
        strangers.delete(socket);
        if (byName.get(name) === socket) byName.delete(name);
        place.end();
      });
      socket.on('close', onClose);
      place.set(1);
    },
    /** `inner` is what the program sees of the connection, as TLS has it. */
    alias(inner: Socket): void {
      const outer = byName.get(nameOf(inner));
      if (!outer) return;
      strangers.set(inner, () => {
        strangers.delete(inner);
        vouchFor(outer);
      });
    },
    /** Ends them all. */
    cut(): void {
      for (const socket of open) socket.destroy();
    },
  };
}
