/** The key that signs releases: the maintainers' own, or one that this checkout makes for itself. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { bytesToHex, hexToBytesStrict } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Public } from '@tarvesk/crypto/primitives';

const OWN = join(import.meta.dirname, '../../release-key');

/** Reads the private release key, hex. Makes one if this checkout has none. */
export function releaseKey(log: (line: string) => void): string {
  const path = process.env.TARVESK_RELEASE_KEY || OWN;
  if (path === OWN && !existsSync(path)) {
    writeFileSync(path, `${bytesToHex(ed25519Pair().privateKey)}\n`, { mode: 0o600 });
    log('made a release key: release-key. Keep it: only its releases can update those made now');
  }
  const key = readFileSync(path, 'utf8').trim();
  if (!/^[0-9a-f]{64}$/i.test(key)) throw new Error(`${path} holds no release key: 64 hex digits`);
  return key;
}

/** The public key, by which an installed release checks updates. */
export const publicKeyOf = (key: string): string => bytesToHex(ed25519Public(hexToBytesStrict(key)));
