/** Names for the key records of the crypto package, with those that only the client has. */
import type { EpochKey as CryptoEpochKey, PreKeyState, PublicBundle } from '@tarvesk/crypto';

export type {
  DeviceIdentity,
  DhPair,
  Identity,
  PgpKeyPair,
  PreKeyState,
  PublicBundle,
} from '@tarvesk/crypto';

export type DeviceBundle = PublicBundle & { deviceId: string; caps: string[] };

export interface PreKeys {
  publicBundle: PublicBundle;
  privateState: PreKeyState;
}

/**
 * The key of an epoch. `root`: the root key of the peer who gave it. `heldUntil`: until then a scheduled message may
 * still need it.
 */
export type EpochKey = CryptoEpochKey & { heldUntil?: number; root?: string };

export interface HexPair {
  priv: string;
  pub: string;
}
