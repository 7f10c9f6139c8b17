import assert from 'node:assert/strict';
import { createDecipheriv } from 'node:crypto';
import { test } from 'node:test';
import { JitterBuffer, protectPacket, unprotectPacket } from '@tarvesk/transport';

const key = new Uint8Array(32).fill(7);
const packet = {
  idx: 2 ** 32 - 1,
  timestamp: 20,
  ssrc: 0xfedcba98,
  payload: Buffer.from('двадцать миллисекунд'),
};

test('a packet opens as it was sealed, also for another implementation', () => {
  const sealed = Buffer.from(protectPacket(key, packet));
  const opened = unprotectPacket(key, sealed);
  assert.deepEqual({ ...opened, payload: Buffer.from(opened.payload) }, packet);

  const nonce = Buffer.concat([sealed.subarray(8, 12), sealed.subarray(0, 4), Buffer.alloc(4)]);
  const decipher = createDecipheriv('chacha20-poly1305', key, nonce, { authTagLength: 16 });
  decipher.setAAD(sealed.subarray(0, 12), { plaintextLength: packet.payload.length });
  decipher.setAuthTag(sealed.subarray(-16));
  assert.deepEqual(decipher.update(sealed.subarray(12, -16)), packet.payload);
  decipher.final();
  assert.equal(sealed.readUInt32BE(4), packet.timestamp);
});

test('a packet that was altered or cut does not open', () => {
  const sealed = protectPacket(key, packet);
  for (let at = 0; at < sealed.length; at++) {
    const altered = sealed.slice();
    altered[at] = (altered[at] ?? 0) ^ 1;
    assert.throws(() => unprotectPacket(key, altered), `byte ${at}`);
  }
  assert.throws(() => unprotectPacket(key, sealed.subarray(0, 11)), { message: 'короткий пакет' });
  for (const length of [12, 27, sealed.length - 1])
    assert.throws(() => unprotectPacket(key, sealed.subarray(0, length)), `${length} bytes`);
});

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);

for (const [name, arrive, released] of [
  ['out of order', [0, 2, 1], [0, 1, 2]],
  ['one lost: given up with the ninth that waits', [0, ...range(2, 9)], [0]],
  ['then all are released, and the late one is dropped', [0, ...range(2, 10), 1], [0, ...range(2, 10)]],
  ['joined in the middle', range(40, 48), range(40, 48)],
  ['repeats', [0, 0, 2, 2, 1, 1, 2], [0, 1, 2]],
] as const)
  test(`jitter buffer: ${name}`, () => {
    const heard: number[] = [];
    const jitter = new JitterBuffer((_, { idx }) => {
      heard.push(idx);
      throw new Error('a host that fails');
    });
    for (const idx of arrive) jitter.push({ idx, payload: new Uint8Array() });
    assert.deepEqual(heard, released);
  });

test('jitter buffer: what waits at the end is released in order', () => {
  const heard: number[] = [];
  const jitter = new JitterBuffer((_, { idx }) => heard.push(idx));
  for (const idx of [5, 3]) jitter.push({ idx, payload: new Uint8Array() });
  jitter.flush();
  jitter.push({ idx: 4, payload: new Uint8Array() });
  assert.deepEqual(heard, [3, 5]);
});
