/** A pair of raw 32-byte keys. */
export interface KeyPair {
  readonly privateKey: Uint8Array;
  readonly publicKey: Uint8Array;
}

interface ScryptCost {
  readonly N: number;
  readonly r: number;
  readonly p: number;
}

/** Seals or opens a segment. `target` is the place for the output in a larger array, and has exactly its length. */
type SegmentCipher = (target: Uint8Array, nonce: Uint8Array, input: Uint8Array) => void;

/** The primitives that each runtime gets. There are two sets, and both give the same bytes. */
export interface Primitives {
  sha256(data: Uint8Array): Uint8Array;
  hmac(key: Uint8Array, data: Uint8Array): Uint8Array;
  hkdf(input: Uint8Array, salt: Uint8Array, info: Uint8Array | string, length: number): Uint8Array;
  scryptKey(password: Uint8Array, salt: Uint8Array, cost: ScryptCost, length: number): Uint8Array;
  /** Like `scryptKey`, but the page goes on answering its user. A phone takes up to a second for it. */
  scryptKeySoon(...input: Parameters<Primitives['scryptKey']>): Promise<Uint8Array>;
  /** ChaCha20-Poly1305: the ciphertext with its 16-byte tag appended. */
  aeadSeal(key: Uint8Array, nonce: Uint8Array, plaintext: Uint8Array, aad?: Uint8Array): Uint8Array;
  /** Opens what `aeadSeal` has sealed. Throws when the tag does not match. */
  aeadOpen(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, aad?: Uint8Array): Uint8Array;
  /** An array for an output that will fill it. Until then it holds arbitrary bytes. */
  rawSpace(length: number): Uint8Array;
  /** Like `aeadSeal` and `aeadOpen`, for many segments under one key. */
  aeadSealer(key: Uint8Array): SegmentCipher;
  aeadOpener(key: Uint8Array): SegmentCipher;
  x25519Pair(): KeyPair;
  x25519Public(privateKey: Uint8Array): Uint8Array;
  x25519Shared(privateKey: Uint8Array, publicKey: Uint8Array): Uint8Array;
  ed25519Pair(): KeyPair;
  ed25519Public(privateKey: Uint8Array): Uint8Array;
  ed25519Sign(privateKey: Uint8Array, message: Uint8Array): Uint8Array;
  /** Whether a signature is valid. False also for malformed keys and signatures. */
  ed25519Verify(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean;
}
