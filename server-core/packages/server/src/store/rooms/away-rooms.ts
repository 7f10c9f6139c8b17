/** Notes in which rooms of other homeservers each user is. A new phone asks here, since nobody else can tell it. */
import { type Fields, fieldsOf, listOf, nonEmpty, textsOf } from '@tarvesk/wire';
import { isValidRetention } from '../../retention.ts';
import { readJson, type StoreCore } from '../database/core.ts';
import { raw } from '../database/sql.ts';

/**
 * Rooms elsewhere for each user. Strangers can add him to any number: beyond this the oldest goes, of the owner and server that
 * brought most.
 */
const MAX = 2000;
const HOME = `substr(roomId, instr(roomId, ':'))`;
/** Of a room whose home says more, nothing is deleted by age. */
const MAX_PERIOD = 256 * 1024;

const periodKey = (roomId: string) => `away-period:${roomId}` as const;

/**
 * When messages of the room are deleted, and which are kept. Their authors' devices have copies here. Null when nothing is
 * deleted by age.
 */
function periodIn({ retention, keep, gk }: Fields, known: readonly string[]): string | null {
  // Other names would be read with those of all rooms.
  if (!isValidRetention(retention) || retention === 'forever') return null;
  // The user may not see all marks, so those that other members have seen count as well. The room's home tells when one goes.
  const shown = textsOf(listOf(keep).map((entry) => fieldsOf(entry).msgId));
  const kept = new Set([...(gk ? known : []), ...shown]);
  const text = JSON.stringify([retention, [...kept]]);
  return text.length <= MAX_PERIOD ? text : null;
}

/** `left`: the user has left the room, but its home doesn't know yet. */
type AwayPlace = 'in' | 'left' | null;

export const awayRoomOps = (core: StoreCore) => {
  function awayPlace(userId: string, roomId: string): AwayPlace {
    const row = core._get`SELECT leftAt FROM away_rooms WHERE userId = ${userId} AND roomId = ${roomId}`;
    return row ? (row.leftAt ? 'left' : 'in') : null;
  }

  function awayPeriod(roomId: string): { retention: string | null; kept: string[] } {
    const [retention = null, kept = []] = readJson<[string, string[]] | []>(
      core._meta(periodKey(roomId)),
      [],
    );
    return { retention, kept };
  }

  return {
    awayPlace,

    setAwayPlace(userId: string, roomId: string, place: AwayPlace, owner: unknown = null): void {
      if (place === awayPlace(userId, roomId)) return;
      if (place === null) {
        core._run`DELETE FROM away_rooms WHERE userId = ${userId} AND roomId = ${roomId}`;
        return;
      }
      core._tx(() => {
        const leftAt = place === 'left' ? core.now() : null;
        core._run`REPLACE INTO away_rooms (userId, roomId, leftAt, owner)
          VALUES (${userId}, ${roomId}, ${leftAt}, ${nonEmpty(owner)})`;
        const excess = core._number`SELECT count(*) FROM away_rooms WHERE userId = ${userId}` - MAX;
        if (excess <= 0) return;
        core._run`DELETE FROM away_rooms WHERE rowid IN (
          SELECT rowid FROM away_rooms WHERE userId = ${userId}
          ORDER BY count(*) OVER (PARTITION BY ${raw(HOME)}) DESC,
            count(*) OVER (PARTITION BY ${raw(HOME)}, owner) DESC, rowid LIMIT ${excess} + 0)`;
      });
    },

    awayRoomsOf: (userId: string) =>
      core._texts`SELECT roomId FROM away_rooms WHERE userId = ${userId} AND leftAt IS NULL ORDER BY rowid`,

    /** Notes the period that the room's home tells this user. `pay` throws when that home has used up its share of the disk. */
    noteAwayPeriod(userId: string, room: Fields, pay: (period: string) => void = () => {}): void {
      const { id, owner } = room;
      // Who is no member sees neither owner nor period.
      if (typeof id !== 'string' || !owner) return;
      const [key, period] = [periodKey(id), periodIn(room, awayPeriod(id).kept)];
      if (core._meta(key) === period) return;
      if (!awayPlace(userId, id)) return;
      if (!period) {
        core._run`DELETE FROM meta WHERE k = ${key}`;
        return;
      }
      pay(period);
      core._meta(key, period);
    },

    awayPeriod,

    timedAwayRooms: (): { id: string; retention: string }[] =>
      core._all`SELECT substr(k, 13) AS id, v ->> 0 AS retention FROM meta
      WHERE k >= 'away-period:' AND k < 'away-period;'`.map(({ id, retention }) => ({
        id: String(id),
        retention: String(retention),
      })),

    /** For each room with a period one member, in whose name its home is asked. */
    timedAwayMembers: (): { roomId: string; userId: string }[] =>
      core._all`SELECT roomId, min(userId) AS userId FROM away_rooms
      WHERE leftAt IS NULL AND EXISTS (SELECT 1 FROM meta WHERE k = 'away-period:' || roomId)
      GROUP BY roomId`.map(({ roomId, userId }) => ({ roomId: String(roomId), userId: String(userId) })),
  };
};
