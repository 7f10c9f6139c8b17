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

/** `root`: whose it is if a peer's; until `heldUntil` a held message still needs the key. */
export type EpochKey = CryptoEpochKey & { heldUntil?: number; root?: string };

export interface HexPair {
  priv: string;
  pub: string;
}
