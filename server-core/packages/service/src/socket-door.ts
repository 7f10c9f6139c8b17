/**
 * Accepts all WebSocket connections. Until a caller has shown who he is, he may send a few kilobytes and has ten seconds.
 * Unfinished messages count for the memory of the caller's network.
 */
import type { EventEmitter } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { HeldPart, Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { vouchFor } from '@tarvesk/basics/connections';
import { holdMemory, NOTABLE_BYTES } from '@tarvesk/basics/memory';
import { type WebSocket, WebSocketServer } from 'ws';
import { createClientIp } from './client-ip.ts';
import type { UpgradeHandler } from './part.ts';
import { turnOf, turnOfAddress } from './shared-loop.ts';

/** The longest first message of an honest caller is 4 KB. */
const MAX_BEFORE_ADMITTED = 4 * 1024 + 256;
const ADMIT_WITHIN_MS = 10_000;
/** The most pieces of one message, and one more for each half kilobyte. Every piece takes hundreds of bytes of memory. */
const MAX_PIECES = 1024;
const PIECE_BYTES = 512;
/** The bytes of a ping or a pong beside its payload. */
const CONTROL_BYTES = 6;

const GUARDED = Symbol('guarded');

/** A handler of WebSocket connections made by this file. A part can serve no other, so that all have its limits. */
export type GuardedUpgrade = UpgradeHandler & { readonly [GUARDED]: true };

export interface SocketDoorOptions<Socket extends typeof WebSocket> {
  /** The program's own subclass. */
  readonly WebSocket: Socket;
  readonly maxMessageBytes: number;
  /** True gives `serve` all messages of a packet at once. False gives it one in each turn of the event loop. */
  readonly takesAllAtOnce?: boolean;
  readonly admitWithinMs?: number | undefined;
  /** Finds the caller's address behind a proxy; made by `createClientIp`. */
  readonly clientIp?: ((request: IncomingMessage) => string) | undefined;
  /** The user, if the request names one. Otherwise the connection waits in line with all others from its address. */
  readonly userOf?: (request: IncomingMessage) => string | undefined;
  readonly serve: (socket: InstanceType<Socket>, guest: Guest, request: IncomingMessage) => void;
}

export interface Guest {
  /** The caller's IP address, also when he comes through a proxy. */
  readonly address: string;
  /**
   * Lets a caller stay who has shown who he is. To be called in the turn in which his message came. `maxBytes` keeps
   * his messages short until a later call without it. The connection counts for `user`, or else for his network.
   */
  admit(as?: { readonly maxBytes?: number; readonly user?: Owner }): void;
  /** Sends the reason to the caller, and ends the connection without waiting for an answer. */
  turnAway(code: number, reason: string): void;
}

export interface SocketDoor<Socket extends typeof WebSocket> {
  readonly sockets: ReadonlySet<InstanceType<Socket>>;
  readonly handleUpgrade: GuardedUpgrade;
  /** False when nothing has come since the last call. Otherwise it sends a ping, whose answer the next call finds. */
  probe(socket: InstanceType<Socket>): boolean;
  close(): void;
}

/** One connection. Tens of thousands are open at once, so it has plain fields, and all share their listeners. */
class Place implements Guest {
  readonly socket: WebSocket;
  readonly link: Duplex;
  readonly address: string;
  isAdmitted = false;
  /** The longest message that the caller may begin. */
  maxBytes = MAX_BEFORE_ADMITTED;
  deadline: NodeJS.Timeout | undefined;
  /** The bytes of the message that is still arriving. Until the caller is admitted, all bytes since the start. */
  unfinished = 0;
  hasFinished = false;
  /** Whether something has come since the last `probe`. */
  isAlive = true;
  held: HeldPart | undefined;

  constructor(socket: WebSocket, link: Duplex, address: string) {
    this.socket = socket;
    this.link = link;
    this.address = address;
  }

  admit({
    maxBytes = Number.POSITIVE_INFINITY,
    user = networkOf(this.address),
  }: Parameters<Guest['admit']>[0] = {}): void {
    this.maxBytes = maxBytes;
    if (this.isAdmitted) return;
    this.isAdmitted = true;
    clearTimeout(this.deadline);
    vouchFor(this.link, user);
  }

  turnAway(code: number, reason: string): void {
    this.socket.close(code, reason);
    // A stranger may never answer, so the connection is cut as soon as the reason is sent.
    this.link.end(() => this.link.destroy());
  }
}

export function createSocketDoor<Socket extends typeof WebSocket>({
  WebSocket: SocketClass,
  maxMessageBytes,
  takesAllAtOnce = false,
  admitWithinMs = ADMIT_WITHIN_MS,
  clientIp = createClientIp([]),
  userOf = () => undefined,
  serve,
}: SocketDoorOptions<Socket>): SocketDoor<Socket> {
  /** Each connection, by its WebSocket and by the TCP or TLS socket below that. */
  const places = new WeakMap<object, Place>();
  const sockets = new Set<InstanceType<Socket>>();
  const wss = new WebSocketServer({
    noServer: true,
    // Turned off, since it would add a listener to every connection.
    clientTracking: false,
    WebSocket: SocketClass,
    maxPayload: maxMessageBytes,
    maxFragments: MAX_PIECES,
    maxBufferedChunks: MAX_PIECES + Math.ceil(maxMessageBytes / PIECE_BYTES),
    perMessageDeflate: false,
    allowSynchronousEvents: takesAllAtOnce,
  });

  function forget(this: InstanceType<Socket>): void {
    sockets.delete(this);
  }

  function noteWhole(this: WebSocket): void {
    const place = places.get(this);
    if (place) place.hasFinished = true;
  }

  /** A ping or pong may come in the middle of a message, and doesn't count for the message's length. */
  function noteControl(this: WebSocket, data: Buffer): void {
    const place = places.get(this);
    if (place?.isAdmitted) place.unfinished -= data.length + CONTROL_BYTES;
  }

  function count(this: Duplex, piece: Buffer): void {
    const place = places.get(this);
    if (!place) return;
    place.isAlive = true;
    const before = place.isAdmitted && place.hasFinished ? 0 : place.unfinished;
    place.unfinished = Math.max(0, before + piece.length);
    place.hasFinished = false;
    if (place.unfinished > place.maxBytes) {
      // The message by which the caller is admitted may stand in this very piece. It is read before the check runs.
      setImmediate(endIfTooLong, place);
      return;
    }
    if (!place.held) {
      if (place.unfinished < NOTABLE_BYTES) return;
      place.held = holdMemory('strangers', networkOf(place.address), () => place.socket.terminate());
      place.socket.once('close', () => place.held?.end());
    }
    place.held.set(place.unfinished);
  }

  const handleUpgrade: UpgradeHandler = async (request, link, head) => {
    const address = clientIp(request);
    link.on('error', ignoreError);
    // A new connection may be sent megabytes at once, so it waits for a turn.
    const userId = userOf(request);
    await (userId ? turnOf([userId]) : turnOfAddress(address));
    link.off('error', ignoreError);
    wss.handleUpgrade(request, link, head, (socket) => {
      const place = new Place(socket, link, address);
      places.set(socket, place).set(link, place);
      sockets.add(socket);
      const events: EventEmitter = socket;
      events
        .on('error', ignoreError)
        .on('close', forget)
        .on('message', noteWhole)
        .on('ping', noteControl)
        .on('pong', noteControl);
      link.on('data', count);
      serve(socket, place, request);
      if (place.isAdmitted) return;
      place.deadline = setTimeout(() => socket.terminate(), admitWithinMs).unref();
      events.once('close', () => clearTimeout(place.deadline));
    });
  };

  return {
    sockets,
    handleUpgrade: Object.assign(handleUpgrade, { [GUARDED]: true } as const),
    probe(socket) {
      const place = places.get(socket);
      if (!place?.isAlive) return false;
      place.isAlive = false;
      if (socket.readyState === socket.OPEN) socket.ping();
      return true;
    },
    close() {
      wss.close();
      for (const socket of sockets) socket.terminate();
    },
  };
}

function endIfTooLong({ unfinished, maxBytes, socket }: Place): void {
  if (unfinished > maxBytes) socket.terminate();
}

/** A broken socket closes by itself. */
function ignoreError(): void {}
