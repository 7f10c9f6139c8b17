/** The members for epoch keys: to keep, change, hand out, ask for and back them up, and for messages that wait for one. */
import type { Fields } from '@tarvesk/wire';
import type { Device } from '../devices/types.ts';
import type { DecodeOptions } from '../inbound/types.ts';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { EpochKey } from '../types/keys.ts';
import type { EkStore, PendingEnvelope } from '../types/state.ts';
import type { WaitingList } from './waiting-list.ts';

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface EpochKeys {
  waiting: WaitingList;
  /** Messages that have got their key, and that the host has not stored yet. */
  opened: Set<PendingEnvelope>;
  /** The clock of key rotation. */
  now: () => number;

  /** Merges a saved store into the live one. */
  load(saved: unknown): void;
  serialize(): EkStore;
  ensure(): Promise<EpochKey | null>;
  rotate(force?: boolean): EpochKey | null;
  current(): EpochKey | null;
  /** The time that a key made now would bear: later than all own keys, even from a device whose clock is hours ahead. */
  nextAt(): number;
  keysToShare(): EpochKey[];
  canRead(devices: readonly { deviceId: string | null; bundle: Device['bundle'] | null }[]): boolean;
  /** Whether this account has written to the user: everybody to whom it writes gets a key. */
  hasAnswered(user: string): boolean;
  shareTo(
    peer: string,
    devices: readonly Device[],
    /** `only`: gives just these keys, which were derived for the peer. */
    options?: { force?: boolean; only?: EpochKey[] },
  ): Promise<number>;
  /** Gives own keys to the other own devices, and tells them again whose root keys the user has accepted or compared. */
  tellMine(keys: EpochKey[]): Promise<void>;
  /**
   * `from`: where the keys come from. The other own devices are told of those that reached this device first ("here"),
   * but not of saved ones ("state").
   */
  addMine(keys: unknown, from?: 'here' | 'device' | 'state'): void;
  addPeer(owner: string, keys: unknown, from?: 'here' | 'device' | 'state'): void;
  /** `storedAt`: when the homeserver got the message that the key is to open; absent: now. */
  peerKey(owner: string, id: string, to?: string | null, storedAt?: number): string | null;
  /** Keeps the key of a held message (scheduled, or under a time lock) past the usual limits, until 30 days after `at`. */
  hold(owner: string, id: string, at: number, to?: string | null): void;
  /** Gives devices the keys that failed to reach them. Resolves with how many devices still lack one. */
  shareOwed(): Promise<number>;
  /** The identity key of the sender's device. Null while it isn't known: then it is fetched in the background. */
  senderKey(from: string, fromDevice?: string | null): string | null;
  decodeShare(env: ReceivedEnvelope): ClientEvent;
  decodeMessage(env: ReceivedEnvelope, options?: DecodeOptions): ClientEvent;
  /** Looks in the history for keys of these messages that came after the backup was written. */
  findKeys(rows: readonly FeedRow[]): Promise<void>;
  request(owner: string, id: string): Promise<void>;
  answerPeer(from: string, fromDevice: string | null, req: unknown): Promise<void>;
  answerOwn(obj: Fields): Promise<void>;
  park(env: ReceivedEnvelope, seq: number, srvAt?: number | null): void;
  retryParked(owner?: string | null): void;
  requestMissing(owner?: string | null): void;
  /** Takes a message off the waiting list, after another copy of it was opened. */
  takeMessage(message: Pick<ClientEvent, 'msgId' | 'from'>): PendingEnvelope | undefined;
  /** Whether the stored backup is known: it was opened, or there is none. Only then may a new one be written. */
  isBackupKnown?: boolean;
  /**
   * The sealed backup, of at most `room` characters. Null while the stored backup is not known: a writer of the settings then
   * keeps the stored `ekBackup`.
   */
  backupBlob(room?: number): string | null;
  /**
   * Takes in the key backup from the stored settings. To be called with what was read before every write. Null when
   * there was none, or when it didn't open.
   */
  mergeBackup(settings: Fields | null): Fields | null;
  backupSoon(): void;
  /** Writes the backup if it lacks something. Resolves with the number of changes that came meanwhile. */
  storeBackup(): Promise<number>;
  backupNow(): Promise<void>;
  restoreBackup(): Promise<void>;
  /** Whether reading the inbox has to pause: the waiting list is full, and would lose a message that nobody has seen. */
  mustPause(): boolean;
  /** Reads the stored backup, renews the own key, and asks for keys that messages wait for. Resolves with what is left. */
  start(): Promise<number>;
}
