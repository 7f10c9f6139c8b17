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
  /** The envelope's place in the feed; 0 when it has none. */
  seq: number;
  at: number;
  srvAt: number | null;
  /** The envelope was sent while the device was away. */
  isMissed?: true;
}

export interface PeerKey {
  key: string;
  createdAt: number;
  heldUntil?: number;
  /** The root key of the user who gave the key. States of earlier versions lack it. */
  root?: string;
}

export interface EkStore {
  mine: EpochKey[];
  /** By user and key id, the epoch keys of other users. */
  peers: Record<string, Record<string, PeerKey>>;
  /** By "peer|device" and key id, when that device got the key. */
  sharedTo: Record<string, Record<string, number>>;
  pending: PendingEnvelope[];
  /** Epoch keys that were made after this time go to peers in derived form only. 0: there is no such key yet. */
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

/** A set of keys. The account has one, and so has each of its devices. */
export interface SavedDevice {
  identityKey: HexPair;
  publicBundle: PublicBundle;
  privateState: SavedPrivateState;
}

/**
 * The keys of rooms and sections. In all fields but the first, the name of an entry holds both the room and the epoch.
 */
export interface SavedRoomKeys {
  /** By room or section and by epoch, the key in hex. */
  channelKeys: Record<string, Readonly<Record<string, string>>>;
  /**
   * The identity key of the user who wrapped a room key. It stands here until he is known to be one who may give keys.
   */
  unprovenKeys?: Record<string, string>;
  /** The other user who is known to have given a room key. */
  keyMakers?: Record<string, string>;
  /** Contacts whose root key changed before this time may have the room's key. */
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
  /** The home address, as earlier versions have saved it. */
  homeBase?: string;
}
