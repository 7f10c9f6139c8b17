/** The saved state: one JSON object that holds the account's private keys and its token. Never log it. */
import type { RatchetSessionState } from '@tarvesk/crypto';
import type { ReceivedEnvelope } from './envelope.ts';
import type { EpochKey, Handshake, HexPair, PgpKeyPair, PublicBundle } from './keys.ts';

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
}

export interface EkStore {
  mine: EpochKey[];
  /** Owner to key id to key. */
  peers: Record<string, Record<string, { key: string; createdAt: number; heldUntil?: number }>>;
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

export interface MediaPrivacy {
  deny?: unknown;
  allow?: unknown;
}

export interface SavedPrivateState {
  signedPreKey: HexPair;
  oneTimePreKeys: (HexPair & { id: string })[];
}

export interface SavedDevice {
  identityKey: HexPair;
  publicBundle: PublicBundle;
  privateState: SavedPrivateState;
}

/** Room id to epoch to key in hex. */
export type ChannelKeys = Record<string, Record<string, string>>;

export interface ClientState {
  v: 1;
  name: string;
  userId: string;
  baseUrl: string;
  bankBase: string;
  homeBase: string;
  serverChoice: string;
  token: string | null;
  isAdmin: boolean;
  relayUrl: string | null;
  cursor: number;
  verified: Record<string, string>;
  pins: Record<string, string>;
  devMan: Record<string, DeviceManifest>;
  authV: 1 | 2 | null;
  channelKeys: ChannelKeys;
  gkRooms: string[];
  authorKey: AuthorKey | null;
  peerIdk: Record<string, string>;
  ackSeq: number | null;
  seen: string[];
  qack: Record<string, number>;
  ek: EkStore;
  purged: Record<string, PurgeMark>;
  dmRetention: Record<string, DmRetention>;
  mediaPriv: MediaPrivacy | null;
  favChunks: string[];
  forgetQ: string[];
  pendingHandshake: Record<string, Handshake>;
  pgp: PgpKeyPair;
  fingerprint: string;
  identityKey: HexPair;
  publicBundle: PublicBundle;
  privateState: SavedPrivateState;
  deviceId: string | null;
  device: SavedDevice | null;
  sessions: Record<string, RatchetSessionState>;
  /** The keys here are not the account's: its stored backup did not open. */
  keysMissing?: true;
}
