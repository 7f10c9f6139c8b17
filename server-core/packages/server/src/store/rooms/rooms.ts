/** The rooms that live here, the index of their people, and the keys that are kept for their people. */
import { MINUTE_MS } from '@tarvesk/basics';
import type { RoomRecord } from '../../rooms/index.ts';
import { orNull, type StoreCore } from '../database/core.ts';
import { bytesOf, readWithin } from '../database/limits.ts';
import { ROOM_OWNER, ROOM_PERIOD, ROOM_PRIVACY } from '../database/record-fields.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { createKnownRooms } from './known-rooms.ts';

export interface KeyGrant {
  epoch: string | number;
  wrapped: string;
}

/** The fields that the store itself reads. */
type StoredRoom = Pick<RoomRecord, 'id'> &
  Partial<Pick<RoomRecord, 'type' | 'members' | 'subscribers' | 'changedAt'>>;

/** The most that one answer holds of a room's keys: other homeservers take no answer above 25 MiB. */
const KEYS_BYTES = 16 * 1024 * 1024;

const LAST_CHANGES = 1000;

/** The names that came or went: what lies between the common beginning and end of two lists. */
function changedIn(before: readonly string[] = [], after: readonly string[] = []): string[] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return [...before.slice(start, before.length - end), ...after.slice(start, after.length - end)];
}

/** Whether devices have to read the room again. They need not when a channel's reader comes or goes. */
function isNews(before: StoredRoom, after: StoredRoom): boolean {
  const withoutReaders = (room: object) =>
    JSON.stringify({ ...room, subscribers: 0, gkJoin: 0, keyStale: 0, changedAt: 0 });
  return after.type !== 'channel' || withoutReaders(before) !== withoutReaders(after);
}

export const roomOps = (core: StoreCore) => {
  const getRoom = createKnownRooms(core);

  /** Saves the room. Of the index of its people only changes are written: a channel may have many thousand readers. */
  function saveRoom<T extends StoredRoom>(room: T): T {
    core._tx(() => {
      const before = getRoom(room.id);
      room.changedAt = Math.max(core.now(), (before?.changedAt ?? 0) + 1);
      const text = JSON.stringify(room);
      if (!before) core._run`DELETE FROM room_members WHERE roomId = ${room.id}`;
      const { members = [], subscribers = [] } = room;
      const changed = [
        ...changedIn(before?.members, members),
        ...changedIn(before?.subscribers, subscribers),
      ];
      core._run`REPLACE INTO rooms (id, data, updatedAt) VALUES (${room.id}, ${text},
        iif(${Number(!before || changed.length === 0 || isNews(before, room))}, ${core.now()}, (SELECT updatedAt FROM rooms WHERE id = ${room.id})))`;
      if (changed.length === 0) return;
      const users = new Set([...members, ...subscribers]);
      for (const userId of new Set(changed)) {
        if (!userId) continue;
        if (users.has(userId))
          core._run`INSERT OR IGNORE INTO room_members (userId, roomId, since)
            VALUES (${userId}, ${room.id}, ${core.now()})`;
        else core._run`DELETE FROM room_members WHERE userId = ${userId} AND roomId = ${room.id}`;
      }
    });
    return room;
  }

  /** Keys by their epochs. When an answer can't hold all, it has the newest. */
  const keysByEpoch = (select: Sql): Record<string, string> =>
    Object.fromEntries(
      readWithin(
        core,
        sql`${select} ORDER BY CAST(epoch AS INTEGER) DESC`,
        KEYS_BYTES,
        ({ wrapped }) => bytesOf(wrapped),
        ({ epoch, wrapped }) => [String(epoch), String(wrapped ?? '')],
      ),
    );

  return {
    createRoom: saveRoom,
    saveRoom,

    getRoom,

    /** The rooms in which something happened in the last minute before the program ended. */
    lastChangedRooms: () =>
      core._texts`WITH changes AS (
          SELECT * FROM (SELECT id AS roomId, updatedAt AS at FROM rooms ORDER BY updatedAt DESC LIMIT ${LAST_CHANGES})
          UNION ALL SELECT * FROM (SELECT roomId, at FROM channel_posts ORDER BY seq DESC LIMIT ${LAST_CHANGES})
          UNION ALL SELECT substr(k, 8), CAST(v AS INTEGER) FROM meta WHERE k >= 'edited:' AND k < 'edited;'
        ) SELECT DISTINCT roomId FROM changes WHERE at > (SELECT max(at) FROM changes) - ${MINUTE_MS}`,

    countRooms: (): number => core._number`SELECT count(*) FROM rooms`,

    // Only the ids: the pictures of many rooms may be larger than the memory.
    publicRoomIds: () => core._texts`SELECT id FROM rooms WHERE (${raw(ROOM_PRIVACY)}) = 'public'`,
    /** Rooms that the group registry may still list, also when they are private or gone by now. */
    listedRoomIds: () => core._texts`SELECT substr(k, 8) FROM meta WHERE k >= 'listed:' AND k < 'listed;'`,
    setListed(roomId: string, listed: boolean): void {
      if (listed) core._meta(`listed:${roomId}`, '1');
      else core._run`DELETE FROM meta WHERE k = ${`listed:${roomId}`}`;
    },
    roomIdsOf: (userId: string) => core._texts`SELECT roomId FROM room_members WHERE userId = ${userId}`,
    roomsOwnedBy: (userId: string) =>
      core._texts`SELECT id FROM rooms WHERE (${raw(ROOM_OWNER)}) = ${userId}`,
    /** Users who own rooms here, or have signed in to websites. */
    ownersHere: () =>
      core._texts`SELECT (${raw(ROOM_OWNER)}) AS userId FROM rooms WHERE (${raw(ROOM_OWNER)}) > ''
        UNION SELECT owner FROM oauth WHERE kind IN ('rtok', 'grant') AND owner > ''`,
    roomsWithSecrets: () => core._texts`SELECT DISTINCT roomId FROM channel_secrets`,

    /** Rooms that delete messages by age, each with its period. */
    timedRooms: (): { id: string; retention: string }[] =>
      core._all`SELECT id, (${raw(ROOM_PERIOD)}) AS retention FROM rooms WHERE (${raw(ROOM_PERIOD)}) > ''`.map(
        (row) => ({ id: String(row.id), retention: String(row.retention) }),
      ),

    grantChannelKeys(keyRoom: string, userId: string, grants: readonly KeyGrant[]): void {
      core._tx(() => {
        for (const { epoch, wrapped } of grants)
          core._run`REPLACE INTO channel_keys (roomId, userId, epoch, wrapped)
            VALUES (${keyRoom}, ${userId}, ${String(epoch)}, ${orNull(wrapped)})`;
      });
    },

    channelKeyHolders: (keyRoom: string, epoch: string | number) =>
      core._texts`SELECT userId FROM channel_keys WHERE roomId = ${keyRoom} AND epoch = ${String(epoch)}`,

    /** The user's keys that the device lacks. It has those from epoch `before` to epoch `after`, except `gaps`. */
    getChannelKeys: (
      keyRoom: string,
      userId: string,
      after = -1,
      before = 0,
      gaps = '',
    ): Record<string, string> =>
      keysByEpoch(
        sql`SELECT epoch, wrapped FROM channel_keys WHERE roomId = ${keyRoom} AND userId = ${userId}
          AND (CAST(epoch AS INTEGER) > ${after} OR CAST(epoch AS INTEGER) < ${before}
            OR instr(${`,${gaps},`}, ',' || epoch || ',') > 0)`,
      ),

    deleteChannelKeysRoom: (keyRoom: string): number =>
      core._run`DELETE FROM channel_keys WHERE roomId = ${keyRoom}`,

    /** Stores the key of a public channel, which any subscriber may have. Other rooms leave no open key here. */
    setChannelSecret(roomId: string, epoch: string | number, keyHex: string): void {
      core._run`REPLACE INTO channel_secrets (roomId, epoch, keyHex)
        VALUES (${roomId}, ${String(epoch)}, ${keyHex})`;
    },

    getChannelSecrets: (roomId: string): Record<string, string> =>
      keysByEpoch(sql`SELECT epoch, keyHex AS wrapped FROM channel_secrets WHERE roomId = ${roomId}`),

    clearChannelSecrets: (roomId: string): number =>
      core._run`DELETE FROM channel_secrets WHERE roomId = ${roomId}`,
  };
};
