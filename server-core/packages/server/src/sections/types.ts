/** The sections that a room's journal branches into, as stored and as clients see them. */
import type { SectionRule } from '@tarvesk/client/room-rights';

export type { SectionRule };

/** What clients have sealed with the key of `epoch`, such as a section's name. */
export interface Sealed {
  ct: string;
  nonce: string;
  epoch: number;
}

export interface SectionRecord {
  id: string;
  /** Null directly under the main chat. */
  parentId: string | null;
  meta: Sealed;
  rule?: SectionRule;
  /** The epoch of the section's own key. Open sections use the room's key. */
  keyEpoch?: number;
  /** A reader was lost: whoever writes next has to make a new key first. */
  keyStale?: boolean;
  renewedAt?: number;
  order?: number;
  createdAt: number;
  owners?: string[];
  comments?: true;
  write?: 'owners' | 'all';
}

/** A member forgot the password that closes the group on the members' devices. */
export interface LockRequest {
  userId: string;
  at: number;
  appPw: boolean;
}
