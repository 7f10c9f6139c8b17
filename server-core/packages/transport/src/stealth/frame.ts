/** The frames inside the tunnel. Each is sealed, with a random pad that hides its payload's length. */
import { randomBytes, utf8 } from '@tarvesk/crypto/bytes';
import { aeadOpener, aeadSealer, hkdf, sha256 } from '@tarvesk/crypto/primitives';

/** The largest body of a frame: video keyframes and whole HTTP messages travel as one. */
export const MAX_FRAME = 16 * 1024 * 1024;
export const TOKEN_BYTES = 16;

const NOTHING = new Uint8Array();
const LENGTH_BYTES = 4;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const HEAD_BYTES = LENGTH_BYTES + NONCE_BYTES;
const MAX_PAD = 64;
/** Random bytes that one frame needs at most: for the length of its pad, the nonce and the pad. */
const RANDOM_BYTES = 1 + NONCE_BYTES + MAX_PAD;
const POOL_FRAMES = 100;

/** Refuses an empty shared key, since everybody knows that one. */
function secretOf(psk: string): string {
  if (typeof psk !== 'string' || psk === '') throw new Error('не задан общий ключ stealth-туннеля');
  return psk;
}

export const frameKey = (psk: string): Uint8Array =>
  hkdf(utf8(secretOf(psk)), new Uint8Array(32), 'tarvesk/stealth-frame', 32);

/** The first bytes that a client sends prove that it has the key. */
export const authToken = (psk: string): Uint8Array =>
  sha256(utf8(`tarvesk/auth/${secretOf(psk)}`)).slice(0, TOKEN_BYTES);

/** Reads a number without a `DataView`: to make one for each takes longer than all the rest of a header. */
const uint32 = (bytes: Uint8Array, at = 0): number =>
  (((bytes[at] ?? 0) << 24) |
    ((bytes[at + 1] ?? 0) << 16) |
    ((bytes[at + 2] ?? 0) << 8) |
    (bytes[at + 3] ?? 0)) >>>
  0;

function writeUint32(bytes: Uint8Array, at: number, value: number): void {
  bytes[at] = value >>> 24;
  bytes[at + 1] = value >>> 16;
  bytes[at + 2] = value >>> 8;
  bytes[at + 3] = value;
}

const sealers = new WeakMap<Uint8Array, ReturnType<typeof aeadSealer>>();

/** Makes a key's cipher once: a relay seals every frame of every call with the same key. */
function sealerOf(key: Uint8Array): ReturnType<typeof aeadSealer> {
  const known = sealers.get(key);
  if (known) return known;
  const sealer = aeadSealer(key);
  sealers.set(key, sealer);
  return sealer;
}

let pool: Uint8Array = new Uint8Array();
let used = 0;

/** Random bytes for one frame. They are drawn for many at once: a draw for each takes as long as the cipher. */
function frameRandom(): Uint8Array {
  if (used + RANDOM_BYTES > pool.length) [pool, used] = [randomBytes(POOL_FRAMES * RANDOM_BYTES), 0];
  used += RANDOM_BYTES;
  return pool.subarray(used - RANDOM_BYTES, used);
}

const SLAB_BYTES = 8192;
let slab: Uint8Array = new Uint8Array();
let slabUsed = 0;

/** Gives a new array. Short ones share an allocation: one for each would cost a relay more than the cipher does. */
function space(length: number): Uint8Array {
  if (length > SLAB_BYTES / 8) return new Uint8Array(length);
  if (slabUsed + length > slab.length) [slab, slabUsed] = [new Uint8Array(SLAB_BYTES), 0];
  const at = slabUsed;
  // Each piece begins at a multiple of four bytes, since the cipher is faster there.
  slabUsed += (length + 3) & ~3;
  return slab.subarray(at, at + length);
}

export function encodeFrame(key: Uint8Array, payload: Uint8Array): Uint8Array {
  const random = frameRandom();
  const pad = 1 + ((random[0] ?? 0) % MAX_PAD);
  const nonce = random.subarray(1, 1 + NONCE_BYTES);
  const inner = LENGTH_BYTES + payload.length + pad;

  const frame = space(HEAD_BYTES + inner + TAG_BYTES);
  writeUint32(frame, 0, frame.length - LENGTH_BYTES);
  frame.set(nonce, LENGTH_BYTES);
  writeUint32(frame, HEAD_BYTES, payload.length);
  frame.set(payload, HEAD_BYTES + LENGTH_BYTES);
  frame.set(random.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + pad), HEAD_BYTES + inner - pad);
  // The frame is sealed in place: a copy of each would slow down a busy relay.
  sealerOf(key)(frame.subarray(HEAD_BYTES), nonce, frame.subarray(HEAD_BYTES, HEAD_BYTES + inner));
  return frame;
}

/** Takes the bytes that have arrived. Throws on a bad frame; then the connection has to end. */
export type FeedFrames = (chunk: Uint8Array) => void;

/** `onHeld` hears how much memory an unfinished frame takes up, whenever that changes. */
export function makeFrameDecoder(
  key: Uint8Array,
  onPayload: (payload: Uint8Array) => void,
  onHeld?: (bytes: number) => void,
): FeedFrames {
  const open = aeadOpener(key);
  /** The beginning of a frame that is not whole yet. */
  let held = NOTHING;
  let length = 0;
  let room = 0;

  /** Keeps the beginning of a frame. Memory grows with the bytes that arrive, whatever length the frame claims. */
  function hold(chunk: Uint8Array): Uint8Array {
    if (length === 0) return chunk;
    if (length + chunk.length > held.length) {
      const larger = new Uint8Array(2 * (length + chunk.length));
      larger.set(held.subarray(0, length));
      held = larger;
    }
    held.set(chunk, length);
    return held.subarray(0, length + chunk.length);
  }

  function openBody(body: Uint8Array): Uint8Array {
    if (body.length < NONCE_BYTES + TAG_BYTES) throw new Error('короткий кадр');
    const inner = space(body.length - NONCE_BYTES - TAG_BYTES);
    open(inner, body.subarray(0, NONCE_BYTES), body.subarray(NONCE_BYTES));
    return inner.subarray(LENGTH_BYTES, LENGTH_BYTES + uint32(inner));
  }

  return (arrived) => {
    // The bytes are read as a plain array, since a `Buffer` is slower to cut, and its `slice` copies nothing.
    const waiting = hold(new Uint8Array(arrived.buffer, arrived.byteOffset, arrived.length));
    let at = 0;
    while (waiting.length - at >= LENGTH_BYTES) {
      const size = uint32(waiting, at);
      if (size > MAX_FRAME) throw new Error(`кадр слишком большой (${size})`);
      const end = at + LENGTH_BYTES + size;
      if (end > waiting.length) break;
      onPayload(openBody(waiting.subarray(at + LENGTH_BYTES, end)));
      at = end;
    }
    const [rest, before] = [waiting.length - at, room];
    if (rest === 0) held = NOTHING;
    else if (at > 0 || length === 0) held = waiting.slice(at);
    length = rest;
    room = held.length;
    if (room !== before) onHeld?.(room);
  };
}
