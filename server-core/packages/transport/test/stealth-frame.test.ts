import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authToken, encodeFrame, frameKey, MAX_FRAME, makeFrameDecoder } from '@tarvesk/transport';
import { foreignFrame, foreignToken, openForeign } from './foreign-tunnel.ts';

const PSK = 'ключ для проверки';
const key = frameKey(PSK);

function decoder() {
  const payloads: Buffer[] = [];
  return { payloads, feed: makeFrameDecoder(key, (payload) => payloads.push(Buffer.from(payload))) };
}

test('another implementation reads our frames, and ours reads its', () => {
  assert.deepEqual(Buffer.from(authToken(PSK)), foreignToken(PSK));
  for (const length of [0, 1, 172, 5000, 70_000]) {
    const payload = Buffer.alloc(length, length);
    const { payload: read, pad } = openForeign(PSK, encodeFrame(key, payload));
    assert.deepEqual(read, payload);
    assert.ok(pad >= 1 && pad <= 64, `${pad} bytes of padding`);
    const { payloads, feed } = decoder();
    feed(foreignFrame(PSK, payload));
    assert.deepEqual(payloads, [payload]);
  }
});

test('frames arrive in order however the stream is cut', () => {
  const sent = Array.from({ length: 40 }, (_, i) => Buffer.alloc(i * 13, i));
  const stream = Buffer.concat(sent.map((payload) => encodeFrame(key, payload)));
  for (const size of [1, 3, 100, 1000, stream.length]) {
    const { payloads, feed } = decoder();
    for (let at = 0; at < stream.length; at += size) feed(stream.subarray(at, at + size));
    assert.deepEqual(payloads, sent, `in pieces of ${size}`);
  }
});

test('a bad frame is an error', () => {
  const length = (bytes: number) => {
    const head = Buffer.alloc(4);
    head.writeUInt32BE(bytes);
    return head;
  };
  const damaged = foreignFrame(PSK, Buffer.from('звук'));
  damaged[20] = (damaged[20] ?? 0) ^ 1;
  for (const [name, bytes, error] of [
    ['too large', length(MAX_FRAME + 1), { message: `кадр слишком большой (${MAX_FRAME + 1})` }],
    ['a web page', Buffer.from('HTTP/1.1 200 OK'), { message: 'кадр слишком большой (1213486160)' }],
    ['damaged', damaged, Error],
    ['another key', foreignFrame('другой', Buffer.from('звук')), Error],
    ['no room for a tag', Buffer.concat([length(27), Buffer.alloc(27)]), Error],
    ['empty', length(0), Error],
  ] as const) {
    const { payloads, feed } = decoder();
    assert.throws(() => feed(bytes), error, name);
    assert.deepEqual(payloads, []);
  }
  assert.doesNotThrow(() => decoder().feed(length(MAX_FRAME)));
});

test('there is no tunnel without a key', () => {
  assert.throws(() => frameKey(''), /не задан/);
  assert.throws(() => authToken(''), /не задан/);
});
