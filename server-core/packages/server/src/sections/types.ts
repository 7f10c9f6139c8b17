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
  /** null: directly under the main chat. */
  parentId: string | null;
  meta: Sealed;
  rule?: SectionRule;
  /** The current epoch of the section's own key; it matters while the section is closed. */
  keyEpoch?: number;
  /** A new key epoch is due before the next post. */
  keyStale?: boolean;
  renewedAt?: number;
  order?: number;
  createdAt: number;
  owners?: string[];
  comments?: true;
  write?: 'owners' | 'all';
}

/** Somebody forgot the password that closes the group on its members' devices. */
export interface LockRequest {
  userId: string;
  at: number;
  appPw: boolean;
}
