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

/** An epoch key. `root`: the root key of its giver. `heldUntil`: a scheduled message may need it until then. */
export type EpochKey = CryptoEpochKey & { heldUntil?: number; root?: string };

export interface HexPair {
  priv: string;
  pub: string;
}
