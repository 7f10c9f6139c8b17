/** Notes in which rooms of other homeservers each user is. A new phone asks here, since nobody else can tell it. */
import { type Fields, fieldsOf, listOf, nonEmpty, textsOf } from '@tarvesk/wire';
import { isValidRetention } from '../../retention.ts';
import { readJson, type StoreCore } from '../database/core.ts';
import { raw } from '../database/sql.ts';

/**
 * The most rooms of other homeservers that are noted for a user. Strangers can add him to any number. Beyond this the
 * oldest goes, of the homeserver and owner that brought most.
 */
const MAX = 2000;
const HOME = `substr(roomId, instr(roomId, ':'))`;
/** The longest note on a room's auto-delete. If it is longer, no message of the room is deleted here for its age. */
const MAX_PERIOD = 256 * 1024;

const periodKey = (roomId: string) => `away-period:${roomId}` as const;

/**
 * After which time messages of the room are deleted, and which are kept. Null when none is deleted for its age. This
 * homeserver needs it for the copies that the authors' own devices have here.
 */
function periodIn({ retention, keep, gk }: Fields, known: readonly string[]): string | null {
  // A period with an unknown name deletes nothing, so it needn't be stored.
  if (!isValidRetention(retention) || retention === 'forever') return null;
  // A member may not see all marks of kept messages, so those that other members have seen count as well. The room's
  // home tells when a mark goes.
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

    /** Notes a room's auto-delete period, as its home tells it. `pay` throws when that home's disk space is used up. */
    noteAwayPeriod(userId: string, room: Fields, pay: (period: string) => void = () => {}): void {
      const { id, owner } = room;
      // A room's home shows the owner and the period to members only.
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

    /** One member for each room with a period. This homeserver asks the room's home in that member's name. */
    timedAwayMembers: (): { roomId: string; userId: string }[] =>
      core._all`SELECT roomId, min(userId) AS userId FROM away_rooms
      WHERE leftAt IS NULL AND EXISTS (SELECT 1 FROM meta WHERE k = 'away-period:' || roomId)
      GROUP BY roomId`.map(({ roomId, userId }) => ({ roomId: String(roomId), userId: String(userId) })),
  };
};
