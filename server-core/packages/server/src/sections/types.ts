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
  /** The section above this one. Null when it stands directly under the main chat. */
  parentId: string | null;
  meta: Sealed;
  rule?: SectionRule;
  /** The epoch of the section's own key. Open sections use the room's key. */
  keyEpoch?: number;
  /** The next writer has to make a new key first, since a reader is gone. */
  keyStale?: boolean;
  renewedAt?: number;
  order?: number;
  createdAt: number;
  owners?: string[];
  comments?: true;
  write?: 'owners' | 'all';
}

/** A request of a member who has forgotten the password that closes the group on the members' devices. */
export interface LockRequest {
  userId: string;
  at: number;
  appPw: boolean;
}
