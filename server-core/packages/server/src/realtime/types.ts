/** What the live side of the homeserver offers the other components. */
import type { RealtimeFrame } from '@tarvesk/wire';
import type { HistoryEntry } from '../store/index.ts';

/** The open client sockets of local users, and the two ways to push to them. */
export interface Live {
  /**
   * Sends a stored message copy, only to the sockets of its `toDevice` when it names one. `text` is the envelope's
   * JSON, for a caller that has it already.
   */
  notify(userId: string, entry: HistoryEntry, text?: string): void;
  /** Sends any frame to all of the user's sockets; `toDevice` narrows it to one device. */
  notifyEvent(userId: string, frame: RealtimeFrame, toDevice?: string | null): void;
  /** Sends to every socket but those of one device; returns how many were written. */
  notifyOthers(userId: string, frame: RealtimeFrame, exceptDevice: string | null): number;
  /** How many users have an open socket. */
  countOnline(): number;
  isOpen(userId: string): boolean;
  openDevices(userId: string): ReadonlySet<string>;
  /** Closes the sockets whose login no longer exists, and those that speak for `revokedDevice`, each after `frame`. */
  closeDeadLogins(userId: string, frame?: RealtimeFrame, revokedDevice?: string): void;
}
