/** Cryptographic primitives by one set of names, whatever the runtime offers underneath. */
export {
  aeadOpen,
  aeadOpener,
  aeadSeal,
  aeadSealer,
  ed25519Pair,
  ed25519Public,
  ed25519Sign,
  ed25519Verify,
  hkdf,
  hmac,
  rawSpace,
  scryptKey,
  sha256,
  x25519Pair,
  x25519Public,
  x25519Shared,
} from '#primitives';
export type { KeyPair } from './primitives/types.ts';
