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

/** A room as its home server keeps it. A missing list or map counts as empty, and a missing flag as its default. */
export interface RoomRecord {
  /** "!", 16 hex digits, ":" and the home domain. */
  id: string;
  type: RoomType;
  name: string;
  creator: string;
  owner: string;
  /** Copies of a record share these three lists. So a list is replaced, and never changed. */
  admins: readonly string[];
  /** The participants of a group; in a channel only its owner. */
  members: readonly string[];
  /** The readers of a channel. */
  subscribers: readonly string[];
  createdAt: number;
  /** The time of the last change, always later than the one before. Devices take the latest view of a room. */
  changedAt?: number;

  description?: string;
  avatar?: RoomAvatar | null;
  bg?: RoomBackground | null;
  moderators?: string[];
  /** Users who may edit every post of the journal at any time. */
  editors?: string[];
  banned?: string[];
  readOnly?: boolean;
  privacy?: 'public' | 'private';
  slowModeSec?: number;
  /** Days after which the room's media move to the distributed drive. */
  mediaDriveDays?: number;
  historyVisible?: boolean;
  /** `historyVisible`, sealed by a member: clients of earlier releases don't believe the homeserver about it. */
  historyRule?: Sealed | undefined;
  membersHidden?: boolean;
  gifsEnabled?: boolean;
  perms?: Partial<Perms>;
  permExceptions?: Record<string, Partial<Perms>>;
  tags?: Record<string, string>;

  keyEpoch?: number;
  /** The room seals each message once with a room key, and not for each member. */
  gk?: boolean;
  /** The next writer has to make a new key first, since somebody has left or has new account keys. */
  keyStale?: boolean;
  /** When the key last became stale for a participant who lacked it. */
  renewedAt?: number;
  /** By member who joined while history was hidden, the position at which the journal begins for him. */
  gkJoin?: Record<string, number>;
  /** The token of links into a private room. */
  joinSecret?: string;

  reactionsEnabled?: boolean;
  paidReactionsEnabled?: boolean;
  reactionEmojis?: string[];
  maxReactions?: number;
  comments?: boolean;
  /** The newest mark stands last, here and in `keep`. */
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
