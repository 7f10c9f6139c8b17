/** A group or channel: the record that its home server keeps, and the view of it that clients receive. */
import type { PermKey, Perms } from '@tarvesk/client/room-rights';
import type { LockRequest, Sealed, SectionRecord } from '../sections/index.ts';

export type RoomType = 'group' | 'channel';

export type { PermKey, Perms };

export interface RoomAvatar {
  mime: string;
  /** Base64. */
  data: string;
}

/** The chat background that all participants share. A picture's key is sealed with the room key. */
export type RoomBackground =
  | { type: 'preset'; id: string; at: number; by: string }
  | {
      type: 'img';
      /** How much the picture is darkened, 0 to 0.8. */
      dim: number;
      media: {
        mediaId: string;
        nonce: string;
        mime: string;
        size: number;
        enc?: unknown;
        origin?: string;
        key?: string;
        ek?: { epoch: number; ct: string; nonce: string };
      };
      at: number;
      by: string;
    };

/** A message that the room's auto-delete period spares. */
export interface KeepEntry {
  msgId: string;
  by: string;
  at: number;
  /** The message's files, which are spared as well. */
  media?: string[];
}

export interface PinEntry extends KeepEntry {
  /** The pinned message's author, as the client gave it. */
  from?: string;
}

/**
 * A room as its home server keeps it. Beside the first lists, which every record has, an absent list or map counts as
 * empty and an absent flag as its default.
 */
export interface RoomRecord {
  /** "!", 16 hex digits, ":" and the home domain. */
  id: string;
  type: RoomType;
  name: string;
  creator: string;
  owner: string;
  /** These three lists are replaced, never changed: copies of a record share them. */
  admins: readonly string[];
  /** The participants of a group; in a channel only its owner. */
  members: readonly string[];
  /** The readers of a channel. */
  subscribers: readonly string[];
  createdAt: number;
  /** Grows with each change: devices take the view with the later time. */
  changedAt?: number;

  description?: string;
  avatar?: RoomAvatar | null;
  bg?: RoomBackground | null;
  moderators?: string[];
  /** May edit every journal post at any time. */
  editors?: string[];
  banned?: string[];
  readOnly?: boolean;
  privacy?: 'public' | 'private';
  slowModeSec?: number;
  /** Days after which the room's media move to the distributed drive. */
  mediaDriveDays?: number;
  historyVisible?: boolean;
  /** For members with an earlier release: the same, sealed by one of them. They don't believe the homeserver. */
  historyRule?: Sealed | undefined;
  membersHidden?: boolean;
  gifsEnabled?: boolean;
  perms?: Partial<Perms>;
  permExceptions?: Record<string, Partial<Perms>>;
  tags?: Record<string, string>;

  keyEpoch?: number;
  /** One ciphertext per message under a room key, in place of one envelope per member. */
  gk?: boolean;
  /** Somebody left a shared-key group, or has new account keys: a new key epoch is due before the next post. */
  keyStale?: boolean;
  /** When a participant came with new account keys and the room's key was to be changed for that. */
  renewedAt?: number;
  /** For members who joined while history was hidden: the position at which their journal starts. */
  gkJoin?: Record<string, number>;
  /** The token of links into a private room. */
  joinSecret?: string;

  reactionsEnabled?: boolean;
  paidReactionsEnabled?: boolean;
  reactionEmojis?: string[];
  maxReactions?: number;
  comments?: boolean;
  /** The newest stands last, as in `keep`. */
  pinned?: PinEntry[];
  keep?: KeepEntry[];
  /** The auto-delete period by its name. */
  retention?: string;

  sectionsOn?: boolean;
  sections?: SectionRecord[];
  /** The sections that each user muted. */
  secOff?: Record<string, string[]>;
  pwLock?: boolean;
  lockReqs?: LockRequest[];
  lockReset?: Record<string, number>;

  transferredAt?: number;
  prevOwner?: string;
}
