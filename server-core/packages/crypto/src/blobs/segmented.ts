/** Byte arrays sealed in segments, so that any range can be read by fetching and opening only its segments. */

import { randomBytes } from '../bytes.ts';
import { nextTurn } from '../next-turn.ts';
import { aeadOpener, aeadSealer, rawSpace } from '../primitives.ts';
import { BLOB_SEG, BLOB_TAG, SEALED_SEG, segCount, segNonce, v2CipherSize } from './segments.ts';
import type { SealedBlob } from './whole.ts';

const WRONG_LENGTH = 'blob v2: усечён или лишние байты';

/** Seals or opens one segment in each step, and returns the whole in the end. Callers may pause between the steps. */
type Steps = Generator<void, Uint8Array, void>;

function runAll(steps: Steps): Uint8Array {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

async function runInTurns(steps: Steps, every: number): Promise<Uint8Array> {
  for (let done = 1; ; done++) {
    const step = steps.next();
    if (step.done) return step.value;
    if (done % every === 0) await nextTurn();
  }
}

/** Seals one range of the ciphertext: from `start` up to but not including `end`. */
function* sealSteps(
  bytes: Uint8Array,
  key: Uint8Array,
  nonce: Uint8Array,
  start: number,
  end: number,
): Steps {
  const last = segCount(bytes.length) - 1;
  const seal = aeadSealer(key);
  const range = rawSpace(end - start);
  for (let i = Math.floor(start / SEALED_SEG); i * SEALED_SEG < end; i++) {
    const segment = bytes.subarray(i * BLOB_SEG, (i + 1) * BLOB_SEG);
    const at = i * SEALED_SEG - start;
    const length = segment.length + BLOB_TAG;
    const inside = at >= 0 && at + length <= range.length;
    const sealed = inside ? range.subarray(at, at + length) : rawSpace(length);
    seal(sealed, segNonce(nonce, i, i === last), segment);
    if (!inside) range.set(sealed.subarray(Math.max(0, -at), range.length - at), Math.max(0, at));
    if (i < last) yield;
  }
  return range;
}

const sealAll = (bytes: Uint8Array, key: Uint8Array, nonce: Uint8Array): Steps =>
  sealSteps(bytes, key, nonce, 0, v2CipherSize(bytes.length));

function* openSteps(
  key: Uint8Array,
  nonce: Uint8Array,
  ct: Uint8Array,
  i0: number,
  total: number,
  into?: Uint8Array,
): Steps {
  const count = Math.max(0, Math.min(Math.ceil(ct.length / SEALED_SEG), total - i0));
  const used = ct.subarray(0, count * SEALED_SEG);
  if (count > 0 && used.length - (count - 1) * SEALED_SEG < BLOB_TAG) throw new Error(WRONG_LENGTH);
  const open = aeadOpener(key);
  const bytes = into ?? rawSpace(used.length - count * BLOB_TAG);
  for (let i = 0; i < count; i++) {
    if (i > 0) yield;
    const segment = used.subarray(i * SEALED_SEG, (i + 1) * SEALED_SEG);
    const target = bytes.subarray(i * BLOB_SEG, (i + 1) * BLOB_SEG);
    open(target, segNonce(nonce, i0 + i, i0 + i === total - 1), segment);
  }
  return bytes;
}

function* openWholeSteps(key: Uint8Array, nonce: Uint8Array, ct: Uint8Array, size: number | null): Steps {
  const lengthFits = size === null ? ct.length > 0 : ct.length === v2CipherSize(size);
  if (!lengthFits) throw new Error(WRONG_LENGTH);
  const total = size === null ? Math.ceil(ct.length / SEALED_SEG) : segCount(size);
  const bytes = yield* openSteps(key, nonce, ct, 0, total);
  if (size !== null && bytes.length !== size) throw new Error('blob v2: размер не совпал');
  return bytes;
}

export function encryptBlobV2(bytes: Uint8Array, key = randomBytes(32), nonce = randomBytes(12)): SealedBlob {
  return { key, nonce, ciphertext: runAll(sealAll(bytes, key, nonce)) };
}

/** Seals a file with a pause after each `every` segments. So the audio of a call goes on during a large upload. */
export async function encryptBlobV2Async(
  bytes: Uint8Array,
  key = randomBytes(32),
  nonce = randomBytes(12),
  { every = 1 }: { every?: number } = {},
): Promise<SealedBlob> {
  return { key, nonce, ciphertext: await runInTurns(sealAll(bytes, key, nonce), every) };
}

/** Seals one range of a file's ciphertext, with pauses. So a large upload never holds the whole ciphertext. */
export const encryptRange = (
  bytes: Uint8Array,
  key: Uint8Array,
  nonce: Uint8Array,
  start: number,
  end: number,
): Promise<Uint8Array> => runInTurns(sealSteps(bytes, key, nonce, start, end), 1);

/** Opens a piece of a file that begins with segment `i0`. `total` is the number of segments in the whole file. */
export const decryptSegments = (
  key: Uint8Array,
  nonce: Uint8Array,
  ct: Uint8Array,
  i0: number,
  total: number,
): Uint8Array => runAll(openSteps(key, nonce, ct, i0, total));

/** Opens a piece of a file that begins with segment `i0`, with pauses, and writes it to its place in the file. */
export async function decryptSegmentsInto(
  target: Uint8Array,
  key: Uint8Array,
  nonce: Uint8Array,
  ct: Uint8Array,
  i0: number,
): Promise<void> {
  const place = target.subarray(i0 * BLOB_SEG);
  await runInTurns(openSteps(key, nonce, ct, i0, segCount(target.length), place), 1);
}

export const decryptBlobV2 = (
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  size: number | null = null,
): Uint8Array => runAll(openWholeSteps(key, nonce, ciphertext, size));

export const decryptBlobV2Async = async (
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  size: number | null = null,
): Promise<Uint8Array> => runInTurns(openWholeSteps(key, nonce, ciphertext, size), 1);
