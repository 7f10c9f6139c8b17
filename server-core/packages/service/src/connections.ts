/** Which connections give way when strangers open more than a program has room for. */
import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { addressBlock } from '@tarvesk/basics/address-block';
import { isPublicAddress } from '@tarvesk/platform';

/** Of one network, while nobody known has used them: users behind a shared address don't count. */
const MAX_STRANGERS = 500;
/** The rest is for files, and for the program's own requests. */
const SHARE_OF_DESCRIPTORS = 0.75;

/** Nothing else tells how many the system allows. */
function maxDescriptors(): number {
  try {
    const [, limit] = /^Max open files +(\d+)/m.exec(readFileSync('/proc/self/limits', 'utf8')) ?? [];
    return Number(limit) || Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

export interface ConnectionsOptions {
  readonly maxStrangers?: number;
  readonly maxInAll?: number;
  /** Addresses that connect for many others. Those of this machine and the networks around it always may. */
  readonly proxies?: readonly string[] | undefined;
}

/** How a connection is told that somebody known uses it. */
const strangers = new WeakMap<object, () => void>();

/** The connection no longer counts among those of strangers. */
export function vouchFor(socket: object): void {
  strangers.get(socket)?.();
}

export function createConnections({
  maxStrangers = MAX_STRANGERS,
  maxInAll = maxDescriptors() * SHARE_OF_DESCRIPTORS,
  proxies = [],
}: ConnectionsOptions = {}) {
  const open = new Set<Socket>();
  /** Of strangers, what TLS hides: the two sides of it share nothing but their addresses. */
  const byName = new Map<string, Socket>();
  /** By network, the oldest first. */
  const unknown = new Map<string, Set<Socket>>();
  const speaksForMany = new Set(proxies.map(addressBlock));
  const nameOf = ({ remoteAddress, remotePort, localPort }: Socket) =>
    `${remoteAddress} ${remotePort} ${localPort}`;

  function dropOldest(sockets: ReadonlySet<Socket> | undefined): void {
    for (const oldest of sockets?.values().take(1) ?? []) {
      vouchFor(oldest);
      oldest.destroy();
    }
  }

  /** One listener for all: tens of thousands of idle connections may be open. */
  function onClose(this: Socket): void {
    vouchFor(this);
    open.delete(this);
  }

  function largest(): ReadonlySet<Socket> | undefined {
    let found: ReadonlySet<Socket> | undefined;
    for (const sockets of unknown.values()) if (sockets.size > (found?.size ?? 0)) found = sockets;
    return found;
  }

  return {
    add(socket: Socket): void {
      const name = nameOf(socket);
      const network = addressBlock(socket.remoteAddress ?? '');
      const own = unknown.get(network) ?? new Set();
      unknown.set(network, own.add(socket));
      open.add(socket);
      byName.set(name, socket);
      strangers.set(socket, () => {
        strangers.delete(socket);
        if (byName.get(name) === socket) byName.delete(name);
        if (own.delete(socket) && own.size === 0 && unknown.get(network) === own) unknown.delete(network);
      });
      socket.on('close', onClose);
      const isOneCaller = isPublicAddress(socket.remoteAddress ?? '') && !speaksForMany.has(network);
      if (isOneCaller && own.size > maxStrangers) dropOldest(own);
      if (open.size > maxInAll) dropOldest(largest());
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
