/** Counts the people of a room who are online. */
import { BoundedMap, within } from '@tarvesk/basics';
import type { Rules } from '../rules.ts';
import type { LocalPresence } from './local.ts';
import type { RemotePresence } from './remote.ts';
import type { RoomParticipants } from './types.ts';

const ROOM_ONLINE_TTL = 30_000;
const WAIT_FOR_SERVERS_MS = 2500;
/** Other homeservers are asked for at most this many participants. In larger rooms, their last answers count. */
const MAX_ASKED_USERS = 2000;
const MAX_REMEMBERED_ROOMS = 10_000;

interface RoomPresenceOptions {
  rules: Pick<Rules, 'isLocal'>;
  local: Pick<LocalPresence, 'isSeenOnline'>;
  remote: Pick<RemotePresence, 'refreshRemotePresence' | 'wasOnline'>;
  now: () => number;
}

export function createRoomPresence({ rules, local, remote, now }: RoomPresenceOptions) {
  const _roomOnline = new BoundedMap<string, Promise<number>>({
    max: MAX_REMEMBERED_ROOMS,
    ttlMs: ROOM_ONLINE_TTL,
    now,
  });

  const isOnline = (userId: string): boolean =>
    rules.isLocal(userId) ? local.isSeenOnline(userId) : remote.wasOnline(userId);

  /** Counts the people who are online, as far as this homeserver knows. Asks no other one. */
  const roomOnlineCount = (room: RoomParticipants | null): number =>
    room ? roomUsers(room).filter(isOnline).length : 0;

  async function countAfresh(room: RoomParticipants): Promise<number> {
    const elsewhere = roomUsers(room).filter((userId) => !rules.isLocal(userId));
    if (elsewhere.length > 0 && elsewhere.length <= MAX_ASKED_USERS) {
      await within(WAIT_FOR_SERVERS_MS, remote.refreshRemotePresence(elsewhere));
    }
    return roomOnlineCount(room);
  }

  /** Asks other homeservers first. After a post many readers open the room at once, and share one count. */
  async function roomOnlineCountFresh(room: RoomParticipants | null): Promise<number> {
    if (!room) return 0;
    const known = _roomOnline.get(room.id);
    if (known) return known;
    const count = countAfresh(room);
    _roomOnline.set(room.id, count);
    count.catch(() => _roomOnline.delete(room.id));
    return count;
  }

  return { roomUsers, roomOnlineCount, roomOnlineCountFresh };
}

function roomUsers({ owner, admins, moderators, members, subscribers }: RoomParticipants): string[] {
  const users = [owner, ...[admins, moderators, members, subscribers].flatMap((group) => group ?? [])];
  return [...new Set(users)].filter((userId) => typeof userId === 'string').filter(Boolean);
}
