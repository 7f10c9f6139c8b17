/** The first shared secret of two devices, one of which is known only by its published keys. */
import { concatBytes } from '../bytes.ts';
import { type DhPair, newDhPair } from '../identity/dh-pair.ts';
import { hkdf, x25519Shared } from '../primitives.ts';

interface X3dhBundle {
  readonly identityKey: Uint8Array;
  readonly signedPreKey: Uint8Array;
  readonly oneTimePreKey: { readonly id: string; readonly pub: Uint8Array } | null;
}

interface X3dhHeader {
  readonly identityKey: Uint8Array;
  readonly ephemeralKey: Uint8Array;
}

const NO_SALT = new Uint8Array(32);

/**
 * The agreements are joined without separators, so their order is part of the secret: two sides
 * that list the same values in another order derive different keys. Three agreements of 32 bytes
 * give 96 bytes of input, four give 128.
 */
const secretOf = (agreements: Uint8Array[]): Uint8Array =>
  hkdf(concatBytes(...agreements), NO_SALT, 'tarvesk/x3dh', 32);

export function x3dhInitiator(
  own: DhPair,
  peer: X3dhBundle,
): { sk: Uint8Array; header: X3dhHeader & { usedOtk: string | null } } {
  const ephemeral = newDhPair();
  const agreements = [
    x25519Shared(own.priv, peer.signedPreKey),
    x25519Shared(ephemeral.priv, peer.identityKey),
    x25519Shared(ephemeral.priv, peer.signedPreKey),
  ];
  const oneTime = peer.oneTimePreKey;
  // The optional agreement goes last, and usedOtk in the header tells the peer whether it was
  // added.
  if (oneTime) agreements.push(x25519Shared(ephemeral.priv, oneTime.pub));
  return {
    sk: secretOf(agreements),
    header: { identityKey: own.pub, ephemeralKey: ephemeral.pub, usedOtk: oneTime?.id ?? null },
  };
}

/**
 * The caller looks up the one-time private key by its id. Null where the initiator used one raises
 * no error here, but gives another secret.
 */
export function x3dhResponder(
  own: DhPair,
  signedPreKey: DhPair,
  oneTimePrivateKey: Uint8Array | null,
  header: X3dhHeader,
): Uint8Array {
  // Mirrors the initiator's list entry by entry, each with the private and public halves
  // exchanged.
  const agreements = [
    x25519Shared(signedPreKey.priv, header.identityKey),
    x25519Shared(own.priv, header.ephemeralKey),
    x25519Shared(signedPreKey.priv, header.ephemeralKey),
  ];
  if (oneTimePrivateKey) agreements.push(x25519Shared(oneTimePrivateKey, header.ephemeralKey));
  return secretOf(agreements);
}
