/** Judges the first bytes of a packet or stream as simple traffic inspection does: by what protocols show in clear. */

export interface Verdict {
  readonly protocol: string;
  /** Whether traffic inspection would block the stream. */
  readonly flagged: boolean;
  readonly reason: string;
}

/** Measures how random bytes look: 0 when all are alike, 8 at most. */
export function shannonEntropy(bytes: Uint8Array): number {
  const counts = new Map<number, number>();
  for (const byte of bytes) counts.set(byte, (counts.get(byte) ?? 0) + 1);
  let entropy = 0;
  for (const count of counts.values()) entropy -= (count / bytes.length) * Math.log2(count / bytes.length);
  return entropy;
}

/** The beginning of a stream that is judged. If it looks random from its first byte, inspection blocks it. */
const STREAM_BYTES = 4096;
const RANDOM_BITS = 7.5;

const STUN_COOKIE = [0x21, 0x12, 0xa4, 0x42];

const startsWith = (bytes: Uint8Array, expected: readonly number[], at = 0): boolean =>
  expected.every((byte, i) => bytes[at + i] === byte);

const between = (byte = -1, least: number, most: number): boolean => byte >= least && byte <= most;

/** The first signature that matches counts. */
const SIGNATURES: readonly (Verdict & { matches(bytes: Uint8Array): boolean })[] = [
  {
    protocol: 'unknown',
    flagged: false,
    reason: 'слишком короткий',
    matches: ({ length }) => length < 2,
  },
  {
    protocol: 'STUN/ICE (WebRTC)',
    flagged: true,
    reason: 'magic cookie 0x2112A442 в открытом виде',
    matches: (bytes) => between(bytes[0], 0, 0x3f) && startsWith(bytes, STUN_COOKIE, 4),
  },
  {
    protocol: 'DTLS (WebRTC media)',
    flagged: true,
    reason: 'DTLS record-type=22 + версия 0xFE**',
    matches: (bytes) => startsWith(bytes, [22, 0xfe]) && (bytes[2] === 0xfd || bytes[2] === 0xff),
  },
  {
    protocol: 'WireGuard',
    flagged: true,
    reason: 'type + 3 reserved-нуля (фикс. заголовок)',
    matches: (bytes) => between(bytes[0], 1, 4) && startsWith(bytes, [0, 0, 0], 1),
  },
  {
    protocol: 'OpenVPN (возможно)',
    flagged: true,
    reason: 'характерный opcode в первом байте',
    matches: ([first]) => first === 0x38 || first === 0x40,
  },
  {
    protocol: 'TLS application data (HTTPS)',
    flagged: false,
    reason: 'обычная TLS-запись — не отличить от веб-сёрфинга',
    matches: (bytes) => startsWith(bytes, [0x17, 3]),
  },
  {
    protocol: 'TLS handshake (HTTPS)',
    flagged: false,
    reason: 'нормальный TLS 1.x ClientHello/ServerHello',
    matches: (bytes) => startsWith(bytes, [0x16, 3]),
  },
];

export function classify(bytes: Uint8Array): Verdict {
  const known = SIGNATURES.find(({ matches }) => matches(bytes));
  if (known) return { protocol: known.protocol, flagged: known.flagged, reason: known.reason };
  const whole = shannonEntropy(bytes.subarray(0, STREAM_BYTES));
  if (whole > RANDOM_BITS) {
    const reason = `энтропия ${whole.toFixed(2)} bit/байт без известной оболочки`;
    return { protocol: 'неизвестный HE-поток', flagged: true, reason };
  }
  const entropy = shannonEntropy(bytes.subarray(0, 64)).toFixed(2);
  return { protocol: 'неизвестный', flagged: false, reason: `энтропия ${entropy}` };
}
