/**
 * The one door for WebSockets. Whoever has not said who he is may send a few kilobytes and has little time; what anybody
 * begins and does not finish counts for his network.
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
/** A message may come in so many pieces, and one more for each half kilobyte: each takes hundreds of bytes beside its own. */
const MAX_PIECES = 1024;
const PIECE_BYTES = 512;
/** What surrounds the payload of a ping or a pong. */
const CONTROL_BYTES = 6;

const GUARDED = Symbol('guarded');

/** What a part may serve: a door without these locks doesn't compile. */
export type GuardedUpgrade = UpgradeHandler & { readonly [GUARDED]: true };

export interface SocketDoorOptions<Socket extends typeof WebSocket> {
  /** The program's own subclass. */
  readonly WebSocket: Socket;
  readonly maxMessageBytes: number;
  /** `serve` itself shares out what one packet brings; else each socket has one message in a turn of the event loop. */
  readonly takesAllAtOnce?: boolean;
  readonly admitWithinMs?: number | undefined;
  /** From `createClientIp`, for a program behind a proxy. */
  readonly clientIp?: ((request: IncomingMessage) => string) | undefined;
  /** Who takes the turn in which a socket begins, where the request tells it: a whole school may share an address. */
  readonly userOf?: (request: IncomingMessage) => string | undefined;
  readonly serve: (socket: InstanceType<Socket>, guest: Guest, request: IncomingMessage) => void;
}

export interface Guest {
  /** The caller's own, also behind a proxy. */
  readonly address: string;
  /**
   * The caller has shown what he must. To be called in the turn in which his message came. Whoever has no reason yet to
   * send long messages gets a lower bound, and the full one by a later call. The connection counts for the user, or else
   * for the caller's network.
   */
  admit(as?: { readonly maxBytes?: number; readonly user?: Owner }): void;
  /** Says why, and ends the connection without waiting for an answer. */
  turnAway(code: number, reason: string): void;
}

export interface SocketDoor<Socket extends typeof WebSocket> {
  /** The open ones. */
  readonly sockets: ReadonlySet<InstanceType<Socket>>;
  readonly handleUpgrade: GuardedUpgrade;
  /** False when nothing has come since the last call. Otherwise it asks for a sign of life, for the next one. */
  probe(socket: InstanceType<Socket>): boolean;
  close(): void;
}

/** Plain fields and shared listeners: tens of thousands of these are open at once. */
class Place implements Guest {
  readonly socket: WebSocket;
  readonly link: Duplex;
  readonly address: string;
  isAdmitted = false;
  /** What he may leave unfinished. */
  maxBytes = MAX_BEFORE_ADMITTED;
  deadline: NodeJS.Timeout | undefined;
  /** Bytes since the last whole message; all of them until the caller is admitted. */
  unfinished = 0;
  hasFinished = false;
  /** Something has come since the last look. */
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
    // A stranger may never answer the farewell. Whoever reads has it once it is out.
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
  /** By socket, and by what carries it. */
  const places = new WeakMap<object, Place>();
  const sockets = new Set<InstanceType<Socket>>();
  const wss = new WebSocketServer({
    noServer: true,
    // It would make a listener for each.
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

  /** These may also come amid an unfinished message. */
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
      // The message by which he is admitted may stand in the same piece, and is heard by then.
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
    // Whoever connects may be sent megabytes at once.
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
