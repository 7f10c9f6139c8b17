/** Device bundles, the signed device list and pinned keys. */
import type { Fields } from '@tarvesk/wire';
import type { EventOf } from '../types/events.ts';
import type { DeviceBundle, PublicBundle } from '../types/keys.ts';
import type { DeviceManifest } from '../types/state.ts';

export interface Device {
  deviceId: string;
  bundle: DeviceBundle;
}

/** A device with the fingerprint of its bundle's root key. */
export type RootedDevice = Device & { fp: string };

interface OwnDevice {
  deviceId: string;
  name: string;
  addedAt: number;
  updatedAt: number;
  current: boolean;
  info?: Fields;
}

type KeyEvent = Omit<EventOf<'key-changed'>, 'at'> | Omit<EventOf<'key-unverified'>, 'at'>;

export interface DevicesMembers {
  /** Each user and new fingerprint is reported once. */
  _keySeen: Set<string>;

  publishDevice(): Promise<DeviceBundle | null>;
  _reannounceDevice(): void;
  ensureDeviceListed(): Promise<boolean>;
  publishDeviceManifest(): Promise<DeviceManifest | null>;
  _manifestStale(reply: Fields | null | undefined): boolean;
  /** The allowed device ids, or null for no filter. */
  _devManifestOk(userId: string, manifest: unknown, rootPgp: string | null): Promise<string[] | null>;
  /** Verified devices only; never raises. */
  deviceList(userId: string, options?: { maxAgeMs?: number }): Promise<Device[]>;
  myDevices(): Promise<OwnDevice[]>;
  revokeDevice(deviceId: string): Promise<Fields>;
  /** The account's bundle after the pin check, which raises when a verified contact's key has changed. */
  fetchBundle(peerId: string): Promise<PublicBundle>;
  _maybeRefreshDev(userId: string, deviceId: string): void;

  _pinOk(userId: string, pgpPublicKey: string, deviceId: string | null): boolean;
  _filterByRoot(userId: string, devices: RootedDevice[]): RootedDevice[];
  _checkHandshakeSender(from: string, fromDevice: string | null, identityKey: string): Promise<void>;
  _keyEvent(event: KeyEvent): void;
  /** Hands waiting key events to the host; `_reannounceDevice` does it at every connect. */
  _flushKeyEvents(): void;
  /**
   * Trusts the key whose change was reported, and raises when the homeserver serves another one by now. Name the
   * `newFp` that the user has compared when more than one was reported.
   */
  acceptKeyChange(userId: string, newFp?: string): Promise<string>;
}
