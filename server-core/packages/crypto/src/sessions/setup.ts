/** Starts a ratchet session from a peer's bundle, and accepts one from the handshake that comes with a message. */
import { bytesToHex, concatBytes, hexToBytes } from '../bytes.ts';
import { newDhPair } from '../identity/dh-pair.ts';
import type { DeviceIdentity } from '../identity/identity.ts';
import { type PreKeyState, type PublicBundle, verifyPreKeyBundle } from '../identity/prekeys.ts';
import { hkdf, x25519Shared } from '../primitives.ts';
import { RatchetSession } from './ratchet/session.ts';

/** What the peer needs to accept a session. It goes with each message until the peer has answered. */
export interface Handshake {
  identityKey: string;
  ephemeralKey: string;
  usedOtk: string | null;
}

const NO_SALT = new Uint8Array(32);

/** The first secret that two devices share. Both list the same key agreements, in the same order. */
const secretOf = (agreements: readonly Uint8Array[]): Uint8Array =>
  hkdf(concatBytes(...agreements), NO_SALT, 'tarvesk/x3dh', 32);

export async function startSession(
  { identityKey }: DeviceIdentity,
  bundle: PublicBundle,
): Promise<{ ratchet: RatchetSession; handshake: Handshake }> {
  await verifyPreKeyBundle(bundle);
  const signedPreKey = hexToBytes(bundle.signedPreKey);
  const oneTime = bundle.oneTimePreKeys?.[0];
  const ephemeral = newDhPair();
  const secret = secretOf([
    x25519Shared(identityKey.priv, signedPreKey),
    x25519Shared(ephemeral.priv, hexToBytes(bundle.identityKey)),
    x25519Shared(ephemeral.priv, signedPreKey),
    ...(oneTime ? [x25519Shared(ephemeral.priv, hexToBytes(oneTime.pub))] : []),
  ]);
  return {
    ratchet: RatchetSession.initiator(secret, signedPreKey),
    handshake: {
      identityKey: bytesToHex(identityKey.pub),
      ephemeralKey: bytesToHex(ephemeral.pub),
      usedOtk: oneTime?.id ?? null,
    },
  };
}

/** Accepts a session. An unknown one-time prekey raises no error here: the first message then fails to open. */
export function acceptSession(
  { identityKey }: DeviceIdentity,
  { signedPreKey, oneTimePreKeys }: PreKeyState,
  { usedOtk, ...handshake }: Handshake,
): RatchetSession {
  const ephemeralKey = hexToBytes(handshake.ephemeralKey);
  const oneTime = usedOtk ? oneTimePreKeys.find(({ id }) => id === usedOtk) : undefined;
  const secret = secretOf([
    x25519Shared(signedPreKey.priv, hexToBytes(handshake.identityKey)),
    x25519Shared(identityKey.priv, ephemeralKey),
    x25519Shared(signedPreKey.priv, ephemeralKey),
    ...(oneTime ? [x25519Shared(oneTime.priv, ephemeralKey)] : []),
  ]);
  return RatchetSession.responder(secret, signedPreKey);
}
