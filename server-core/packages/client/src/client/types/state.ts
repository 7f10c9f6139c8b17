/** The saved state: one JSON object that holds the account's private keys and its token. Never log it. */

import type { AccountSecret } from '../account/types.ts';
import type { SavedPosition } from '../delivery/storing/reading-position.ts';
import type { SavedContacts } from '../devices/contacts/saved.ts';
import type { SavedFieldsState } from '../state/saved-fields.ts';
import type { ReceivedEnvelope } from './envelope.ts';
import type { EpochKey, HexPair, PublicBundle } from './keys.ts';

export interface DeviceManifest {
  ts: number;
  ids: string[];
  sig: string;
}

export interface PendingEnvelope {
  env: ReceivedEnvelope;
  /** Feed position, 0 when it has none. */
  seq: number;
  at: number;
  srvAt: number | null;
  /** It came while the device was away. */
  isMissed?: true;
}

export interface PeerKey {
  key: string;
  createdAt: number;
  heldUntil?: number;
  /** Of whoever gave it; absent in states of earlier versions. */
  root?: string;
}

export interface EkStore {
  mine: EpochKey[];
  /** Owner to key id to key. */
  peers: Record<string, Record<string, PeerKey>>;
  /** "peer|device" to key id to the time that device got it. */
  sharedTo: Record<string, Record<string, number>>;
  pending: PendingEnvelope[];
  /** From then on peers get keys in derived form only; 0: not migrated yet. */
  v2At: number;
}

export interface DmRetention {
  ttl: string;
  owner: string | null;
  at: number;
}

export interface PurgeMark {
  seq: number;
  at: number;
}

export interface AuthorKey {
  priv: string;
  pub?: string;
  cert: string;
}

export interface SavedPrivateState {
  signedPreKey: HexPair;
  oneTimePreKeys: (HexPair & { id: string })[];
}

/** The keys that an account and each of its devices have alike. */
export interface SavedDevice {
  identityKey: HexPair;
  publicBundle: PublicBundle;
  privateState: SavedPrivateState;
}

/** The last three by room or section and epoch. */
export interface SavedRoomKeys {
  /** Room or section to epoch to key in hex. */
  channelKeys: Record<string, Readonly<Record<string, string>>>;
  /** The identity key that wrapped the key, until it is known to be an issuer's. */
  unprovenKeys?: Record<string, string>;
  /** Which other user is known to have given the key. */
  keyMakers?: Record<string, string>;
  /** Which new roots may have the key: those from before this time. */
  newRootKeys?: Record<string, number>;
}

export interface ClientState
  extends AccountSecret,
    SavedFieldsState,
    SavedContacts,
    SavedPosition,
    SavedRoomKeys {
  v: 1;
  ek: EkStore;
  deviceId: string | null;
  device: SavedDevice | null;
  /** Of earlier versions. */
  homeBase?: string;
}
