/** Prekey bundles: the working keys that an identity publishes, signed with its OpenPGP key. */
import { bytesToHex, hexToBytes, randomHex } from '../bytes.ts';
import { type DhPair, newDhPair } from './dh-pair.ts';
import type { DeviceIdentity } from './identity.ts';
import { pgpSign, pgpVerify } from './pgp.ts';

/** The keys that an identity publishes. Keys are hex texts, and signatures are armored. */
export interface PublicBundle {
  userId: string;
  pgpPublicKey: string;
  identityKey: string;
  signedPreKey: string;
  signedPreKeySignature: string;
  /** Missing in bundles made before identity keys were signed. */
  identityKeySignature?: string;
  oneTimePreKeys?: { id: string; pub: string }[];
}

export interface OneTimePreKey extends DhPair {
  readonly id: string;
}

export interface PreKeyState {
  signedPreKey: DhPair;
  oneTimePreKeys: OneTimePreKey[];
}

/** The signatures by which the account's OpenPGP key vouches for the working keys. */
export const signPreKeys = async (
  { pgp, identityKey }: DeviceIdentity,
  signedPreKey: DhPair,
): Promise<Pick<PublicBundle, 'pgpPublicKey' | 'signedPreKeySignature' | 'identityKeySignature'>> => ({
  pgpPublicKey: pgp.publicKey,
  signedPreKeySignature: await pgpSign(pgp.privateKey, signedPreKey.pub),
  identityKeySignature: await pgpSign(pgp.privateKey, identityKey.pub),
});

export async function publishPreKeys(
  identity: DeviceIdentity,
  count = 10,
): Promise<{ publicBundle: PublicBundle; privateState: PreKeyState }> {
  const { userId, identityKey } = identity;
  const signedPreKey = newDhPair();
  const oneTimePreKeys = Array.from({ length: count }, () => ({ id: randomHex(4), ...newDhPair() }));
  const { pgpPublicKey, ...signatures } = await signPreKeys(identity, signedPreKey);
  const publicBundle = {
    userId,
    pgpPublicKey,
    identityKey: bytesToHex(identityKey.pub),
    signedPreKey: bytesToHex(signedPreKey.pub),
    ...signatures,
    oneTimePreKeys: oneTimePreKeys.map(({ id, pub }) => ({ id, pub: bytesToHex(pub) })),
  };
  return { publicBundle, privateState: { signedPreKey, oneTimePreKeys } };
}

/**
 * Checks that a bundle's working keys are signed with its own OpenPGP key. The identity key may lack a signature: ask
 * `hasSignedIdentity` before anything is sealed to it.
 */
export async function verifyPreKeyBundle(bundle: PublicBundle): Promise<true> {
  const { userId, pgpPublicKey, identityKeySignature } = bundle;
  if (!(await pgpVerify(pgpPublicKey, hexToBytes(bundle.signedPreKey), bundle.signedPreKeySignature))) {
    throw new Error(`Подпись prekey от ${userId} НЕ прошла проверку — возможна атака MITM`);
  }
  if (!identityKeySignature) return true;
  if (!(await pgpVerify(pgpPublicKey, hexToBytes(bundle.identityKey), identityKeySignature))) {
    throw new Error(`Подпись identity-ключа от ${userId} НЕ прошла проверку — возможна атака MITM`);
  }
  return true;
}

/** Whether the identity key is signed. A homeserver could replace an unsigned one, and read what is sealed to it. */
export async function hasSignedIdentity(bundle: PublicBundle): Promise<boolean> {
  const { pgpPublicKey, identityKey, identityKeySignature } = bundle;
  if (!identityKeySignature) return false;
  try {
    return await pgpVerify(pgpPublicKey, hexToBytes(identityKey), identityKeySignature);
  } catch {
    // A key or signature that can't be read proves nothing.
    return false;
  }
}
