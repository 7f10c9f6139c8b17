/** What clients receive of a room: the same for every viewer, without its secrets. */
import { basePerms } from '@tarvesk/client/room-rights';
import { sectionsView } from '../sections/index.ts';
import { DEFAULT_REACTIONS, defaultName, MAX_REACTIONS, mediaDriveDaysOf } from './make-room.ts';
import { oldGroupMax } from './membership.ts';
import { looksLikeRoomId } from './room-id.ts';
import { commentsOn } from './settings.ts';
import type { RoomRecord } from './types.ts';

export function displayRoomName({ name, type }: Pick<RoomRecord, 'name' | 'type'>): string {
  const shown = String(name ?? '').trim();
  return shown && !looksLikeRoomId(shown) ? shown : defaultName(type);
}

export const publicView = (room: RoomRecord) => ({
  id: room.id,
  type: room.type,
  name: displayRoomName(room),
  description: room.description || '',
  avatar: room.avatar ?? null,
  bg: room.bg ?? null,
  creator: room.creator,
  owner: room.owner || room.creator,
  admins: room.admins,
  moderators: room.moderators ?? [],
  editors: room.editors ?? [],
  members: room.members,
  subscribers: room.subscribers,
  banned: room.banned ?? [],
  readOnly: Boolean(room.readOnly),
  keyEpoch: room.keyEpoch ?? 0,
  gk: Boolean(room.gk),
  keyStale: Boolean(room.keyStale),
  privacy: room.privacy === 'public' ? ('public' as const) : ('private' as const),
  slowModeSec: room.slowModeSec ?? 0,
  mediaDriveDays: mediaDriveDaysOf(room.mediaDriveDays),
  historyVisible: room.historyVisible !== false,
  ...(room.type === 'group' && !room.gk && { maxMembers: oldGroupMax() }),
  membersHidden: Boolean(room.membersHidden),
  perms: basePerms(room),
  permExceptions: room.permExceptions ?? {},
  tags: room.tags ?? {},
  reactionsEnabled: room.reactionsEnabled !== false,
  gifsEnabled: room.gifsEnabled !== false,
  paidReactionsEnabled: Boolean(room.paidReactionsEnabled),
  reactionEmojis: room.reactionEmojis?.length ? room.reactionEmojis : [...DEFAULT_REACTIONS],
  maxReactions: room.maxReactions || MAX_REACTIONS,
  retention: room.retention ?? null,
  createdAt: room.createdAt,
  prevOwner: room.prevOwner ?? null,
  transferredAt: room.transferredAt ?? 0,
  pinned: Array.isArray(room.pinned) ? room.pinned : [],
  keep: Array.isArray(room.keep) ? room.keep : [],
  comments: commentsOn(room),
  ...sectionsView(room),
});

export type RoomView = ReturnType<typeof publicView>;
