/** The record that a new group or channel begins with. */

import { AppError } from '@tarvesk/basics';
import { DEFAULT_PERMS, defaultRoomName } from '@tarvesk/client/room-rights';
import { DEFAULT_REACTIONS, MAX_REACTIONS } from './reactions.ts';
import { newJoinToken, newRoomId } from './room-id.ts';
import type { RoomRecord } from './types.ts';

const MEDIA_DRIVE_DAYS: readonly number[] = [1, 2, 3, 4, 5, 6, 7];
const MEDIA_DRIVE_DEFAULT = 7;

/** The days until the room's media move to the distributed drive: the default, or fewer. */
export function mediaDriveDaysOf(value: unknown): number {
  const days = Math.floor(Number(value));
  return MEDIA_DRIVE_DAYS.includes(days) ? days : MEDIA_DRIVE_DEFAULT;
}

interface NewRoom {
  type: unknown;
  name?: string | null;
  creator: string;
  domain: string;
  /** True for a group that seals a message once with a room key, and not for each member. */
  gk?: boolean;
  now: number;
}

export function makeRoom({ type, name, creator, domain, gk = false, now }: NewRoom): RoomRecord {
  if (type !== 'group' && type !== 'channel') throw new AppError('type должен быть group или channel');
  const sharedKey = type === 'group' && gk;
  return {
    id: newRoomId(domain),
    type,
    name: name || defaultRoomName(type),
    description: '',
    avatar: null,
    creator,
    owner: creator,
    admins: [creator],
    moderators: [],
    editors: [],
    members: [creator],
    subscribers: [],
    banned: [],
    readOnly: false,
    privacy: 'private',
    joinSecret: newJoinToken(),
    slowModeSec: 0,
    mediaDriveDays: MEDIA_DRIVE_DEFAULT,
    historyVisible: true,
    perms: { ...DEFAULT_PERMS },
    permExceptions: {},
    tags: {},
    keyEpoch: type === 'channel' || sharedKey ? 1 : 0,
    gk: sharedKey,
    keyStale: false,
    reactionsEnabled: true,
    gifsEnabled: true,
    paidReactionsEnabled: false,
    reactionEmojis: [...DEFAULT_REACTIONS],
    maxReactions: MAX_REACTIONS,
    createdAt: now,
  };
}
