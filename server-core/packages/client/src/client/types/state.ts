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
  /** Owner to key id to key. */
  peers: Record<string, Record<string, PeerKey>>;
  /** "peer|device" to key id to the time that device got it. */
  sharedTo: Record<string, Record<string, number>>;
  pending: PendingEnvelope[];
  /** Keys made since then go to peers in derived form only; 0: the first of those is still to be made. */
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

/** The keys of rooms and sections. All fields but the first file them under room and epoch in one name. */
export interface SavedRoomKeys {
  /** Room or section to epoch to key in hex. */
  channelKeys: Record<string, Readonly<Record<string, string>>>;
  /** The identity key that wrapped a key, until its owner is known to be one who may give keys. */
  unprovenKeys?: Record<string, string>;
  /** The other user who is known to have given the key. */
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
  /** The home address in states of earlier versions. */
  homeBase?: string;
}
