/** The fields that every client object starts with. Features add their own run-time fields in their interfaces. */
import type { TrafficMeter } from '../../traffic/meter.ts';
import type { Contact } from '../devices/contacts/record.ts';
import type { NativeDecryption } from '../media/types.ts';
import type { SavedMembers } from '../state/saved-fields.ts';
import type { DeviceInfo, PersistHook } from './host.ts';
import type { DeviceIdentity, Identity, PreKeys } from './keys.ts';
import type { EkStore } from './state.ts';

export interface ClusterNode {
  host: string;
  cc?: string;
  label?: string;
}

/** Fields that are not saved, or not in this form. The saved ones are rows of `state/saved-fields.ts`. */
export interface UnsavedFields extends NativeDecryption {
  clusterNodes: ClusterNode[];
  traffic: TrafficMeter;
  deviceId: string | null;
  identity: Identity | null;
  preKeys: PreKeys | null;
  deviceIdentity: DeviceIdentity | null;
  devicePreKeys: PreKeys | null;
  ek: Omit<EkStore, 'pending'>;
  /** What is known of the keys of each user, the own account included. Only `devices/contacts` writes it. */
  contacts: Map<string, Contact>;

  /** How far the homeserver's clock is ahead of this device's, in ms. Unset until its first answer. */
  skewMs?: number;
  /** The latest time of writing among all messages that were read or written on this device. */
  heardAt: number;

  // Host hooks and settings
  persistHook: PersistHook | null;
  /** Gets lines for the host's diagnostics, which never hold a secret. */
  onLog?: (line: string) => unknown;
  onAuthLost?: (event: { kind: 'session-revoked'; at: number }) => unknown;
  deviceInfo?: DeviceInfo;
  relayPsk: string | undefined;
  coverName: string | undefined;
  commitDelayMs: number;
  commitMinIntervalMs: number;
}

/** What every client object starts with, before its features add their own members. */
export interface ClientFields extends SavedMembers, UnsavedFields {}

/** Members that the client object computes. */
export interface ClientGetters {
  /**
   * The homeserver's address in use: that of the chosen node, or the home address. Setting it changes the home address.
   */
  baseUrl: string;
  readonly fingerprint: string | undefined;
  /** By user id, the fingerprint that this user has compared. */
  readonly verified: Readonly<Record<string, string>>;
  /** The `deviceInfo` of this client, or the default for all clients. */
  readonly _deviceInfo: DeviceInfo | undefined;
}
