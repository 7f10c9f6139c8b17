/** Starts a ratchet session from a peer's bundle, and accepts one from the handshake that comes with a message. */
import { bytesToHex, hexToBytes } from '../bytes.ts';
import type { DeviceIdentity } from '../identity/identity.ts';
import { type PreKeyState, type PublicBundle, verifyPreKeyBundle } from '../identity/prekeys.ts';
import { RatchetSession } from './ratchet/session.ts';
import { x3dhInitiator, x3dhResponder } from './x3dh.ts';

/** Travels with the initiator's messages until the peer has answered. */
export interface Handshake {
  identityKey: string;
  ephemeralKey: string;
  usedOtk: string | null;
}

export async function startSession(
  identity: DeviceIdentity,
  bundle: PublicBundle,
): Promise<{ ratchet: RatchetSession; handshake: Handshake }> {
  await verifyPreKeyBundle(bundle);
  const signedPreKey = hexToBytes(bundle.signedPreKey);
  const oneTime = bundle.oneTimePreKeys?.[0];
  const { sk, header } = x3dhInitiator(identity.identityKey, {
    identityKey: hexToBytes(bundle.identityKey),
    signedPreKey,
    oneTimePreKey: oneTime ? { id: oneTime.id, pub: hexToBytes(oneTime.pub) } : null,
  });
  return {
    ratchet: RatchetSession.initiator(sk, signedPreKey),
    handshake: {
      identityKey: bytesToHex(header.identityKey),
      ephemeralKey: bytesToHex(header.ephemeralKey),
      usedOtk: header.usedOtk,
    },
  };
}

/** An unknown one-time prekey is no error here: the secrets differ then, and the first message fails to open. */
export function acceptSession(
  identity: DeviceIdentity,
  { signedPreKey, oneTimePreKeys }: PreKeyState,
  handshake: Handshake,
): RatchetSession {
  const oneTime = handshake.usedOtk ? oneTimePreKeys.find(({ id }) => id === handshake.usedOtk) : undefined;
  const sk = x3dhResponder(identity.identityKey, signedPreKey, oneTime?.priv ?? null, {
    identityKey: hexToBytes(handshake.identityKey),
    ephemeralKey: hexToBytes(handshake.ephemeralKey),
  });
  return RatchetSession.responder(sk, signedPreKey);
}
