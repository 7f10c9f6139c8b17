/** Epoch keys: store, rotation, shares, requests, waiting list and backup. */
import type { Fields } from '@tarvesk/wire';
import type { Timer } from '../../util/timers.ts';
import type { Device } from '../devices/types.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { EpochKey, PublicBundle } from '../types/keys.ts';
import type { SelfObjectOf } from '../types/self-object.ts';
import type { EkStore, PendingEnvelope } from '../types/state.ts';

export interface EpochMembers {
  _bundleCache: Map<string, PublicBundle>;
  /** Waited for their key, are open now, and not yet stored by the host. */
  _ekOpened: Set<PendingEnvelope>;
  _ekT?: Timer | null;

  /** Merges a saved store into the live one. */
  _ekLoad(saved: unknown): void;
  _ekSerialize(): EkStore;
  _ekEnsure(): Promise<EpochKey | null>;
  _ekRotate(force?: boolean): EpochKey | null;
  _ekCurrent(): EpochKey | null;
  _ekNewest(): EpochKey | null;
  _ekKeysToShare(): EpochKey[];
  _ekCapable(devices: readonly { deviceId: string | null; bundle: Device['bundle'] | null }[]): boolean;
  _ekShareTo(
    peer: string,
    devices: readonly Device[],
    options?: { force?: boolean; only?: EpochKey[] },
  ): Promise<number>;
  _ekAddMine(keys: unknown, broadcast?: boolean, quiet?: boolean): number;
  _ekAddPeer(owner: string, keys: unknown, broadcast?: boolean, quiet?: boolean): number;
  _ekPeerKey(owner: string, id: string, to?: string | null): string | null;
  /** Keeps the key of a held message (scheduled, or under a time lock) past the usual limits, until 30 days after `at`. */
  _ekHold(owner: string, id: string, at: number, to?: string | null): void;
  /** The sender device's identity key, or null after starting a fetch. */
  _ekSenderIk(from: string, fromDevice?: string | null): string | null;
  _ekDecodeShare(env: ReceivedEnvelope): ClientEvent;
  _ekDecodeMessage(env: ReceivedEnvelope, quiet?: boolean): ClientEvent;
  _ekRequest(owner: string, id: string, force?: boolean): Promise<void>;
  _onEkRequest(from: string, fromDevice: string | null, req: unknown): Promise<void>;
  _onEkSelfRequest(obj: Partial<SelfObjectOf<'ek-request'>>): Promise<void>;
  _ekPend(env: ReceivedEnvelope, seq: number, srvAt?: number | null): void;
  _ekRetryPending(owner?: string | null): void;
  _ekRequestPendingAll(): void;
  /** The stored backup was opened, or there is none: only then may one be written. */
  _ekBackupKnown?: boolean;
  /** Null also while the stored backup is not known: a writer of the settings then keeps the stored `ekBackup`. */
  _ekBackupBlob(): string | null;
  /** Takes in the keys of stored self-settings; call it with what was read before every write. True when it had some. */
  _ekMergeBackup(settings: Fields | null): boolean;
  _ekBackupSoon(): void;
  _ekBackupNow(): Promise<void>;
  _ekRestoreBackup(): Promise<boolean>;
  /** Resolves when the first start has tried to restore the backup. */
  _ekStart(): Promise<void>;
}
