/** The node's long-term key. Its public half is the node's id, by which others know it. */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { AppError, errorMessage } from '@tarvesk/basics';
import { bytesToHex, hexToBytesStrict } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import type { NodeKeys } from '@tarvesk/network';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';

export interface NodeIdentity extends NodeKeys {
  readonly pub: Uint8Array;
}

function createIdentityFile(path: string): string {
  const { privateKey, publicKey } = ed25519Pair();
  const file = { priv: bytesToHex(privateKey), pub: bytesToHex(publicKey), createdAt: 0 };
  const text = JSON.stringify(file, null, 2);
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileAtomic(path, text, 0o600);
  return text;
}

/** A damaged key file stops the start: with a new key the other nodes would no longer know this one. */
export function loadOrCreateIdentity(path: string): NodeIdentity {
  try {
    const { priv, pub } = JSON.parse(readIfPresent(path) ?? createIdentityFile(path));
    if (!priv || !pub) throw new Error('нет ключа');
    return { priv: hexToBytesStrict(priv), pub: hexToBytesStrict(pub), nodeId: pub };
  } catch (cause) {
    throw new AppError(`Ключ узла ${path}: ${errorMessage(cause)}`, { cause });
  }
}
