/*
 * Checks blob encryption in both forms: sealed as a whole, and cut into segments that are sealed
 * one by one. One random file of five segments is encrypted at load, and the tests for damage,
 * ranges and pauses all work on its key, nonce and ciphertext. They therefore change copies and
 * leave the shared bytes alone. The other tests make blobs of their own, to fix the format and the
 * sizes at the segment borders.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  BLOB_SEG,
  bytesToHex,
  concatBytes,
  decryptBlob,
  decryptBlobV2,
  decryptBlobV2Async,
  decryptSegments,
  encryptBlob,
  encryptBlobV2,
  encryptBlobV2Async,
  randomBytes,
  segCount,
  segNonce,
  v2CipherSize,
  v2Range,
} from '../src/index.ts';
import { sha256 } from '../src/primitives.ts';

/**
 * A full segment as it lies in the ciphertext: its data and a tag of 16 bytes.
 */
const SEALED = BLOB_SEG + 16;
const TRUNCATED = { message: 'blob v2: усечён или лишние байты' };
/**
 * Four full segments and a last one of 1000 bytes, so there is a first, a middle and a short last
 * segment to damage.
 */
const file = randomBytes(BLOB_SEG * 4 + 1000);
const { key, nonce, ciphertext } = encryptBlobV2(file);

function flipped(bytes: Uint8Array, at: number): Uint8Array {
  const copy = Uint8Array.from(bytes);
  copy[at] = (copy[at] ?? 0) ^ 1;
  return copy;
}

test('a segmented blob has the bytes that another program computed', () => {
  // One byte more than a full segment of 131072, so two segments and two tags: 131073 + 2 * 16 =
  // 131105. The values wrap at 256.
  const bytes = Uint8Array.from({ length: 131073 }, (_, i) => i * 7);
  const base = Uint8Array.from({ length: 12 }, (_, i) => 0xa0 + i);
  const blob = encryptBlobV2(bytes, new Uint8Array(32).fill(9), base);
  assert.equal(blob.ciphertext.length, 131105);
  assert.equal(
    bytesToHex(sha256(blob.ciphertext)),
    'a11b3637fcf6eb2a7ab9cdf83e4f735f14df884a0373a77c44df5b3a0911d1cf',
  );
});

test('a segment nonce leaves the nonce of the file as it was', () => {
  // A Buffer, because its slice shares memory where that of a Uint8Array copies; a nonce built on
  // such a slice would overwrite the base.
  const base = Buffer.alloc(12, 0xff);
  // The first seven bytes stay; then come the segment's number in four bytes, high byte first, and
  // one byte that is 1 for the last segment.
  assert.equal(bytesToHex(segNonce(base, 0x01020304, true)), 'ffffffffffffff0102030401');
  assert.equal(bytesToHex(segNonce(base, 0, false)), 'ffffffffffffff0000000000');
  assert.equal(bytesToHex(base), 'ff'.repeat(12));
});

test('blobs of every size open again', async () => {
  // Sizes on both sides of a segment border. Even the empty file has one sealed segment, which is
  // a bare tag of 16 bytes.
  for (const size of [0, 1, BLOB_SEG - 1, BLOB_SEG, BLOB_SEG + 1, BLOB_SEG + 3000]) {
    const bytes = randomBytes(size);
    const whole = encryptBlob(bytes);
    assert.equal(whole.ciphertext.length, size + 16);
    assert.deepEqual(decryptBlob(whole.key, whole.nonce, whole.ciphertext), bytes);

    const blob = encryptBlobV2(bytes);
    assert.equal(blob.ciphertext.length, v2CipherSize(size));
    // With null the reader has no size to compare with and must find the end from the ciphertext
    // alone.
    for (const known of [size, null]) {
      assert.deepEqual(decryptBlobV2(blob.key, blob.nonce, blob.ciphertext, known), bytes);
      assert.deepEqual(await decryptBlobV2Async(blob.key, blob.nonce, blob.ciphertext, known), bytes);
    }
  }
});

test('a blob that was changed, cut or put together anew does not open', async () => {
  const segment = (i: number): Uint8Array => ciphertext.subarray(i * SEALED, (i + 1) * SEALED);
  // Ends cleanly after a full segment. It still fails without a known size, because the segment
  // that is now last was not sealed with the mark of the last one.
  const cut = ciphertext.subarray(0, 4 * SEALED);
  const swapped = concatBytes(segment(0), segment(2), segment(1), segment(3), segment(4));
  for (const [name, bytes, size, error] of [
    ['one bit', flipped(ciphertext, 3 * SEALED + 5), file.length, undefined],
    ['segments swapped', swapped, file.length, undefined],
    ['last segment gone', cut, null, undefined],
    ['last segment gone, size known', cut, file.length, TRUNCATED],
    ['a piece shorter than a tag left', ciphertext.subarray(0, 4 * SEALED + 7), null, undefined],
    ['nothing left', new Uint8Array(), null, TRUNCATED],
    ['an empty file said to have a byte', encryptBlobV2(new Uint8Array()).ciphertext, 1, TRUNCATED],
    ['sealed as a whole', encryptBlob(file, key).ciphertext, null, undefined],
  ] as const) {
    // Rows without an error of their own accept any Error, since the failure then comes from
    // opening a segment and not from the check of the size.
    const expected = error ?? Error;
    assert.throws(() => decryptBlobV2(key, nonce, bytes, size), expected, name);
    await assert.rejects(decryptBlobV2Async(key, nonce, bytes, size), expected, name);
  }
  const whole = encryptBlob(file);
  assert.throws(() => decryptBlob(key, whole.nonce, whole.ciphertext));
});

// Ends are exclusive and are cut to the file: 999999 of 300000 bytes ends at 300000 + 3 * 16 =
// 300048. An end before the start still gives the segment of the start. A start at the very end of
// a file of two full segments gives an empty range, with i1 below i0.
for (const [[size, start, end], expected] of [
  [[300000, 131072, 131073], { i0: 1, i1: 1, ctStart: 131088, ctEnd: 262176, ptStart: 131072 }],
  [[300000, 250000, 999999], { i0: 1, i1: 2, ctStart: 131088, ctEnd: 300048, ptStart: 131072 }],
  [[0, 0, 0], { i0: 0, i1: 0, ctStart: 0, ctEnd: 16, ptStart: 0 }],
  [[300000, -5, 10], { i0: 0, i1: 0, ctStart: 0, ctEnd: 131088, ptStart: 0 }],
  [[300000, 140000, 3], { i0: 1, i1: 1, ctStart: 131088, ctEnd: 262176, ptStart: 131072 }],
  [[262144, 262144, 262144], { i0: 2, i1: 1, ctStart: 262176, ctEnd: 262176, ptStart: 262144 }],
] as const) {
  test(`the segments of the range ${start} to ${end} of ${size}`, () =>
    assert.deepEqual(v2Range(size, start, end), expected));
}

test('a range opens from its own segments, whatever became of the others', () => {
  const damaged = flipped(ciphertext, 3 * SEALED);
  // Reads as a client with only part of the ciphertext would: whole segments are opened, then the
  // wanted bytes are cut out relative to ptStart, where the first opened segment begins.
  const read = (start: number, end: number): Uint8Array => {
    const { i0, ctStart, ctEnd, ptStart } = v2Range(file.length, start, end);
    const piece = decryptSegments(key, nonce, damaged.subarray(ctStart, ctEnd), i0, segCount(file.length));
    return piece.subarray(start - ptStart, end - ptStart);
  };
  assert.deepEqual(read(BLOB_SEG - 10, BLOB_SEG * 2 + 10), file.subarray(BLOB_SEG - 10, BLOB_SEG * 2 + 10));
  assert.deepEqual(read(BLOB_SEG * 4 + 3, file.length), file.subarray(BLOB_SEG * 4 + 3));
  // The damaged byte lies in segment 3, so this read fails while those of segments 0 to 2 and of
  // segment 4 do not.
  assert.throws(() => read(BLOB_SEG * 3, BLOB_SEG * 3 + 1));
});

test('other work runs between the segments, and the bytes stay the same', async () => {
  // The file has five segments, and there is no pause after the last: a pause after each one makes
  // 4, after every second one 2, after every fifth none.
  for (const [every, turns] of [
    [1, 4],
    [2, 2],
    [5, 0],
  ] as const) {
    let turn = 0;
    let working = true;
    // Queues itself again on each turn of the event loop, so turn counts how often the encryption
    // let other work run.
    const otherWork = (): void => {
      // Without this stop the callback would queue itself for ever and keep the process alive.
      if (!working) return;
      turn++;
      setImmediate(otherWork);
    };
    setImmediate(otherWork);
    const blob = await encryptBlobV2Async(file, key, nonce, { every });
    working = false;
    assert.equal(turn, turns);
    assert.deepEqual(blob.ciphertext, ciphertext);
  }
});
