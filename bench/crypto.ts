/** Sealing files beside the bare cipher over the same segments, and ratchet messages beside their bare primitives. */
import { createCipheriv, createDecipheriv, createSecretKey } from 'node:crypto';
import {
  BLOB_SEG,
  decryptBlobV2,
  encryptBlobV2,
  RatchetSession,
  randomBytes,
  segCount,
  segNonce,
  utf8,
} from '@tarvesk/crypto';
import { aeadOpen, aeadSeal, hmac, x25519Pair } from '@tarvesk/crypto/primitives';
import { type BenchRow, beside, inTurn, millisecondsOf, perSecond } from './row.ts';

const ROUNDS = 80;
const WARM_UP = 5;
const MEBIBYTE = 2 ** 20;
/** An attachment of usual size. With a much larger one, fresh memory would cost more time than the cipher. */
const BLOB_SIZE = 8 * MEBIBYTE;
const CIPHER = 'chacha20-poly1305';
const TAG = { authTagLength: 16 };

async function blobRow(
  name: string,
  size: number,
  measured: () => void,
  bare: () => void,
): Promise<BenchRow> {
  const rateOf = (work: () => void) => () => perSecond(size / MEBIBYTE, work);
  const rates = await inTurn(ROUNDS, { measured: rateOf(measured), bare: rateOf(bare) }, WARM_UP);
  return beside(name, 'MiB/s', rates.measured, rates.bare, '>= 0.8');
}

async function blobRows(): Promise<BenchRow[]> {
  const bytes = randomBytes(BLOB_SIZE);
  const { key, nonce, ciphertext } = encryptBlobV2(bytes);
  const count = segCount(bytes.length);
  const segments = Array.from({ length: count }, (_, i) => {
    const at = i * (BLOB_SEG + 16);
    return {
      nonce: segNonce(nonce, i, i === count - 1),
      plain: bytes.subarray(i * BLOB_SEG, (i + 1) * BLOB_SEG),
      sealed: ciphertext.subarray(at, at + BLOB_SEG),
      tag: ciphertext.subarray(at + BLOB_SEG, at + BLOB_SEG + 16),
    };
  });

  const keyObject = createSecretKey(key);
  const bareSeal = () => {
    for (const segment of segments) {
      const cipher = createCipheriv(CIPHER, keyObject, segment.nonce, TAG);
      cipher.update(segment.plain);
      cipher.final();
      cipher.getAuthTag();
    }
  };
  const bareOpen = () => {
    for (const segment of segments) {
      const decipher = createDecipheriv(CIPHER, keyObject, segment.nonce, TAG);
      decipher.setAuthTag(segment.tag);
      decipher.update(segment.sealed);
      decipher.final();
    }
  };
  return [
    await blobRow('blob encryption', bytes.length, () => encryptBlobV2(bytes, key, nonce), bareSeal),
    await blobRow(
      'blob decryption',
      bytes.length,
      () => decryptBlobV2(key, nonce, ciphertext, bytes.length),
      bareOpen,
    ),
  ];
}

/** One message sent and received: each side derives a message key and the next chain key. */
async function ratchetRow(): Promise<BenchRow> {
  const messages = 400;
  const text = 'x'.repeat(200);
  const { privateKey: priv, publicKey: pub } = x25519Pair();
  const secret = randomBytes(32);
  const alice = RatchetSession.initiator(secret, pub);
  const bob = RatchetSession.responder(secret, { priv, pub });
  const label = Uint8Array.of(1);

  const each = (work: () => void) => async () => ((await millisecondsOf(work)) * 1000) / messages;
  const times = await inTurn(
    ROUNDS,
    {
      measured: each(() => {
        for (let i = 0; i < messages; i++) bob.decrypt(alice.encrypt(text));
      }),
      bare: each(() => {
        for (let i = 0; i < messages; i++) {
          for (let derivation = 0; derivation < 4; derivation++) hmac(secret, label);
          const nonce = randomBytes(12);
          aeadOpen(secret, nonce, aeadSeal(secret, nonce, utf8(text)));
        }
      }),
    },
    WARM_UP,
  );
  return beside('ratchet message', 'µs', times.measured, times.bare, '<= 1.5');
}

export async function run(): Promise<BenchRow[]> {
  return [...(await blobRows()), await ratchetRow()];
}
