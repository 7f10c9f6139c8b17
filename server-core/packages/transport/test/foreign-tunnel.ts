/** A second tunnel, written with the cryptography of Node.js. Both must understand each other. */
import { createCipheriv, createDecipheriv, createHash, hkdfSync, randomBytes } from 'node:crypto';

const CIPHER = 'chacha20-poly1305';
const OPTIONS = { authTagLength: 16 };

const keyOf = (psk: string) =>
  Buffer.from(hkdfSync('sha256', psk, Buffer.alloc(32), 'tarvesk/stealth-frame', 32));

export const foreignToken = (psk: string): Buffer =>
  createHash('sha256').update(`tarvesk/auth/${psk}`).digest().subarray(0, 16);

export function foreignFrame(psk: string, payload: Uint8Array, padding = 7): Buffer {
  const nonce = randomBytes(12);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(payload.length);
  const cipher = createCipheriv(CIPHER, keyOf(psk), nonce, OPTIONS);
  const body = [nonce, cipher.update(Buffer.concat([length, payload, randomBytes(padding)])), cipher.final()];
  const sealed = Buffer.concat([...body, cipher.getAuthTag()]);
  const head = Buffer.alloc(4);
  head.writeUInt32BE(sealed.length);
  return Buffer.concat([head, sealed]);
}

/** The payload and the pad of one whole frame. */
export function openForeign(psk: string, frame: Uint8Array): { payload: Buffer; pad: number } {
  const bytes = Buffer.from(frame);
  if (bytes.readUInt32BE(0) !== bytes.length - 4) throw new Error('wrong length');
  const decipher = createDecipheriv(CIPHER, keyOf(psk), bytes.subarray(4, 16), OPTIONS);
  decipher.setAuthTag(bytes.subarray(-16));
  const inner = Buffer.concat([decipher.update(bytes.subarray(16, -16)), decipher.final()]);
  const end = 4 + inner.readUInt32BE(0);
  return { payload: inner.subarray(4, end), pad: inner.length - end };
}
