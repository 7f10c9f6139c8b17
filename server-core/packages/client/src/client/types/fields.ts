/** The fields that every client object starts with. Features add their own run-time fields in their interfaces. */
import type { TrafficCat, TrafficMeter } from '../../traffic/meter.ts';
import type { CountingFetch } from '../../traffic/metered-fetch.ts';
import type { Timer } from '../../util/timers.ts';
import type { QueueKind } from './events.ts';
import type { DeviceInfo, PersistHook } from './host.ts';
import type { DeviceIdentity, Handshake, Identity, PreKeys, RatchetSession } from './keys.ts';
import type {
  AuthorKey,
  ChannelKeys,
  DeviceManifest,
  DmRetention,
  EkStore,
  MediaPrivacy,
  PurgeMark,
} from './state.ts';

export interface ClusterNode {
  host: string;
  cc?: string;
  label?: string;
}

/** What was processed since the last commit. */
export interface PendingBatch {
  seq: number;
  q: Partial<Record<QueueKind, number>>;
  ps: Promise<unknown>[];
  seenPend: string[];
  /** Messages whose key opens them only once. */
  spent?: number;
  /** To call once the host has stored the batch. */
  stored?: (() => unknown)[];
}

export interface ClientFields {
  name: string;
  userId: string;
  baseUrl: string;
  homeBase: string;
  serverChoice: string;
  clusterNodes: ClusterNode[];
  _nodeFails: number;
  bankBase: string;
  traffic: TrafficMeter;
  _fxCache: Map<TrafficCat, CountingFetch>;
  deviceId: string | null;
  identity: Identity | null;
  preKeys: PreKeys | null;
  deviceIdentity: DeviceIdentity | null;
  devicePreKeys: PreKeys | null;
  token: string | null;
  isAdmin: boolean;
  authV?: 1 | 2;
  /** Device address to session. */
  sessions: Map<string, RatchetSession>;
  /** Device address to the handshake that travels until the peer has answered. */
  pendingHandshake: Map<string, Handshake>;
  _peerIdk: Record<string, string>;
  relayUrl: string | null;
  cursor: number;
  verified: Record<string, string>;
  pins: Record<string, string>;
  _devMan: Record<string, DeviceManifest>;
  channelKeys: ChannelKeys;
  _gkRooms: Set<string>;
  _ak: AuthorKey | null;
  _akOk: Map<string, unknown>;
  ackSeq: number | null;
  seen: string[];
  _seenSet: Set<string>;
  qack: Partial<Record<QueueKind, number>>;
  _pend: PendingBatch | null;
  _commitT: Timer | null;
  _committing: boolean;
  _lastCommitAt: number;
  ek: EkStore;
  /** The clock of epoch-key rotation. */
  _ekNow: () => number;
  purged: Record<string, PurgeMark>;
  _purgeScan: Set<string>;
  dmRetention: Record<string, DmRetention>;
  mediaPriv: MediaPrivacy | null;
  favChunks: string[];
  forgetQ: string[];

  // Host hooks and settings
  persistHook: PersistHook | null;
  onLog?: (line: string) => unknown;
  onAuthLost?: (event: { kind: 'session-revoked'; at: number }) => unknown;
  deviceInfo?: DeviceInfo;
  commitDelayMs: number;
  commitMinIntervalMs: number;
}

/** Computed by the class itself. */
export interface ClientGetters {
  readonly fingerprint: string | undefined;
  /** `deviceInfo`, else the class-wide default. */
  readonly _deviceInfo: DeviceInfo | undefined;
}
