/** One connection to a storage worker: sends it requests, and hands each answer to the request that waits for it. */
import { AppError, createTurns, type HeldPart, MIB, within } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { holdMemory } from '@tarvesk/basics/memory';
import { parseOutsideJson } from '@tarvesk/platform';
import type { Guest } from '@tarvesk/service/socket-door';
import { WebSocket } from 'ws';
import type { Chunk } from '../types.ts';

export type Frame = { readonly t?: unknown } & Readonly<Record<string, unknown>>;

/** The longest message that a drive may send before it is asked for a chunk. */
const MAX_UNASKED_BYTES = 128 * 1024;
/** The most fields and items in a message from a drive. Ordinary messages have about a dozen. */
const MAX_PARTS = 200;
/** The most bytes that may wait for a slow drive. More would fill the memory, and time out all the same. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

/** The most bytes that clients read from a drive at once. Over a slow home line, more reads would all time out. */
export const READ_AT_ONCE = MIB;

/** The message that carries a chunk, made once for all its drives. One for each slow drive would fill the memory. */
const putFrames = new WeakMap<Chunk, Buffer>();

/** The message that tells a drive to store a chunk. It is put together by hand, since base64 needs no escaping. */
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
  /** The drive's id, once a signed hello has proved it. */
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

  /**
   * Notes which drive is at the other end, once its signature has proved that. From then on the drive may send longer
   * messages.
   */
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

  /** Sends a request. Resolves with the drive's answer, or with undefined when none came in time. */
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

  /** Hands an answer to its request. Only requests on this connection count, so no drive can answer for another. */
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

/** Reads a message. Undefined for a malformed one, which is dropped while the connection stays. */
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
