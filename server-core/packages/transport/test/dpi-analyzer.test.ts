import assert from 'node:assert/strict';
import { test } from 'node:test';
import { INNER_PROBE, wrapQuic } from '@tarvesk/transport';
import { classify, shannonEntropy } from '@tarvesk/transport/dpi-analyzer';

const COOKIE = [0x21, 0x12, 0xa4, 0x42];

for (const [name, bytes, protocol, flagged] of [
  ['nothing', [], 'unknown', false],
  ['one byte', [22], 'unknown', false],
  ['a binding request', [0, 1, 0, 0, ...COOKIE], 'STUN/ICE (WebRTC)', true],
  ['the cookie before other signatures', [1, 0, 0, 0, ...COOKIE], 'STUN/ICE (WebRTC)', true],
  ['the cookie behind a high first byte', [0x80, 1, 0, 0, ...COOKIE], 'неизвестный', false],
  ['a media handshake', [22, 0xfe, 0xfd], 'DTLS (WebRTC media)', true],
  ['a tunnel handshake', [4, 0, 0, 0], 'WireGuard', true],
  ['a datagram of a call', wrapQuic(new Uint8Array(8), 0, INNER_PROBE), 'OpenVPN (возможно)', true],
  ['a stream of random bytes', Array.from({ length: 256 }, (_, i) => 255 - i), 'неизвестный HE-поток', true],
  ['a web page under way', [0x17, 3, 3], 'TLS application data (HTTPS)', false],
  ['a web page beginning', [0x16, 3, 1], 'TLS handshake (HTTPS)', false],
] as const)
  test(`inspection of ${name}`, () => {
    const verdict = classify(Uint8Array.from(bytes));
    assert.deepEqual([verdict.protocol, verdict.flagged], [protocol, flagged]);
  });

test('entropy counts bits for each byte', () => {
  assert.deepEqual(
    [[], [5, 5], [1, 2], Array.from({ length: 256 }, (_, i) => i)].map((bytes) =>
      shannonEntropy(Uint8Array.from(bytes)),
    ),
    [0, 0, 1, 8],
  );
  assert.equal(classify(Uint8Array.of(99, 98)).reason, 'энтропия 1.00');
});
