/** Who belongs to a room. What each may do there stands in the client package, since apps ask the same rules. */
import type { RoomRecord } from './types.ts';

export {
  canActOn,
  canEditAny,
  canPin,
  canSetTag,
  effectivePerms,
  isManager as canManage,
  isModerator as canModerate,
} from '@tarvesk/client/room-rights';

export const isOwner = (room: RoomRecord, user: string): boolean => room.owner === user;

export const isBanned = (room: RoomRecord, user: string): boolean => Boolean(room.banned?.includes(user));

export const isParticipant = (room: RoomRecord, user: string): boolean =>
  room.members.includes(user) || room.subscribers.includes(user) || room.admins.includes(user);

/** Whether the user takes part in the room. An owner always does, even if he has left its lists. */
export const takesPart = (room: RoomRecord, user: string): boolean =>
  isOwner(room, user) || isParticipant(room, user);

/** Everybody who is told of the room's events, each once. */
export const participantsOf = (room: RoomRecord): string[] =>
  [...new Set([room.owner, ...room.admins, ...room.subscribers, ...room.members])].filter(Boolean);
