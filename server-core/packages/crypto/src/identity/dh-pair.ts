/** X25519 key pairs in the form that identities, prekeys and sessions keep and save. */
import { x25519Pair } from '../primitives.ts';

export interface DhPair {
  readonly priv: Uint8Array;
  readonly pub: Uint8Array;
}

export function newDhPair(): DhPair {
  const { privateKey, publicKey } = x25519Pair();
  return { priv: privateKey, pub: publicKey };
}
