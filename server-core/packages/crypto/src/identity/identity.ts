/** Identities: one OpenPGP key pair an account, one X25519 identity key for the account and for each device. */
import { type DhPair, newDhPair } from './dh-pair.ts';
import { fingerprintOf, newPgpKeyPair, type PgpKeyPair } from './pgp.ts';

export interface DeviceIdentity {
  readonly name: string;
  readonly userId: string;
  readonly pgp: PgpKeyPair;
  readonly identityKey: DhPair;
}

export interface Identity extends DeviceIdentity {
  /** The safety number that two users compare. */
  readonly fingerprint: string;
}

export async function createIdentity(name: string, userId: string): Promise<Identity> {
  const pgp = await newPgpKeyPair(name, userId);
  return { name, userId, pgp, identityKey: newDhPair(), fingerprint: fingerprintOf(pgp.publicKey) };
}

export const createDeviceIdentity = ({ name, userId, pgp }: DeviceIdentity): DeviceIdentity => ({
  name,
  userId,
  pgp,
  identityKey: newDhPair(),
});
