/** One socket of a storage worker: its requests, and the answers that may end them. */
import { AppError, createTurns, type HeldPart, MIB, within } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { holdMemory } from '@tarvesk/basics/memory';
import { parseOutsideJson } from '@tarvesk/platform';
import type { Guest } from '@tarvesk/service/socket-door';
import { WebSocket } from 'ws';
import type { Chunk } from '../types.ts';

export type Frame = { readonly t?: unknown } & Readonly<Record<string, unknown>>;

/** All that a drive says unasked is short; only chunks are not. */
const MAX_UNASKED_BYTES = 128 * 1024;
/** Honest frames have a dozen; a chunk is one long text among them. */
const MAX_PARTS = 200;
/** What may wait for one slow drive. More would only time out there, and fill our memory meanwhile. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

/** Bytes that clients read from one drive side by side. A line at home that is asked for more brings nothing in time. */
export const READ_AT_ONCE = MIB;

/** Chunks go to several drives: all their sockets share these bytes, which also wait in front of a slow one. */
const putFrames = new WeakMap<Chunk, Buffer>();

/** Tells a drive to store the chunk. By hand: the bytes need no escaping, and are many. */
function putFrame(chunk: Chunk): Buffer {
  const { id, bytes } = chunk;
  const text = () => `{"t":"put","id":"${id}","data":"${bytes.toString('base64')}"}`;
  const frame = putFrames.get(chunk) ?? Buffer.from(text(), 'latin1');
  putFrames.set(chunk, frame);
  return frame;
}

type Waiter<T> = (answer: T) => void;

export class WorkerConnection {
  readonly socket: WebSocket;
  readonly #guest: Guest;
  readonly addr: string;
  /** The drive that a valid hello named. */
  driveId: string | undefined;
  readonly readInTurn = createTurns({ places: READ_AT_ONCE });
  #isAskedForChunks = false;
  readonly #unread: HeldPart;
  readonly #puts = new Map<string, Set<Waiter<boolean>>>();
  readonly #requests = new Map<number, Waiter<Frame | undefined>>();

  constructor(socket: WebSocket, guest: Guest, addr: string) {
    this.socket = socket;
    this.#guest = guest;
    this.addr = addr;
    this.#unread = holdMemory('strangers', networkOf(addr), () => socket.terminate());
    socket.once('close', () => this.#giveUp());
  }

  get isOpen(): boolean {
    return this.socket.readyState === WebSocket.OPEN;
  }

  send(frame: Frame): void {
    if (!this.isOpen) return;
    const text = JSON.stringify(frame);
    this.socket.send(text, this.#unread.frame(text.length));
  }

  /** It has shown whose drive it is. */
  known(driveId: string): void {
    this.driveId = driveId;
    if (!this.#isAskedForChunks) this.#guest.admit({ maxBytes: MAX_UNASKED_BYTES });
  }

  /** Whether the drive confirmed the chunk; undefined when it said nothing in time. */
  put(chunk: Chunk, timeoutMs: number): Promise<boolean | undefined> {
    if (!this.isOpen || this.socket.bufferedAmount > MAX_WAITING_BYTES) return Promise.resolve(false);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const waiters = this.#puts.get(chunk.id) ?? new Set();
    this.#puts.set(chunk.id, waiters.add(resolve));
    this.socket.send(putFrame(chunk), { binary: false }, () => {});
    return within(timeoutMs, promise).finally(() => {
      waiters.delete(resolve);
      if (waiters.size === 0 && this.#puts.get(chunk.id) === waiters) this.#puts.delete(chunk.id);
    });
  }

  /** The answering frame, or nothing when none came in time. */
  request(rid: number, frame: Frame, timeoutMs: number): Promise<Frame | undefined> {
    if (!this.isOpen) return Promise.resolve(undefined);
    const { promise, resolve } = Promise.withResolvers<Frame | undefined>();
    this.#requests.set(rid, resolve);
    if (frame.t === 'get' && !this.#isAskedForChunks) {
      this.#isAskedForChunks = true;
      this.#guest.admit();
    }
    this.send({ ...frame, rid });
    return within(timeoutMs, promise).finally(() => this.#requests.delete(rid));
  }

  /** Answers end what was asked on this very socket, whatever number a stranger guesses. */
  takeAnswer(frame: Frame): void {
    const { t, id, rid } = frame;
    if (t === 'put-ok' || t === 'put-err') {
      for (const done of this.#puts.get(String(id)) ?? []) done(t === 'put-ok');
    } else if (typeof rid === 'number') this.#requests.get(rid)?.(frame);
  }

  #giveUp(): void {
    this.#unread.end();
    for (const waiters of this.#puts.values()) for (const done of waiters) done(false);
    for (const done of this.#requests.values()) done(undefined);
  }
}

/** Nothing for what is no frame: it is dropped, and the connection stays. */
export function readFrame(data: Buffer): Frame | undefined {
  try {
    const frame = parseOutsideJson(data, 'слишком много частей', MAX_PARTS);
    return typeof frame === 'object' && frame !== null && !Array.isArray(frame)
      ? (frame as Frame)
      : undefined;
  } catch (error) {
    if (error instanceof SyntaxError || error instanceof AppError) return undefined;
    throw error;
  }
}
