/** Which rooms of other homeservers each user here is in: nobody else can tell a new device, or one that slept for months. */
import type { StoreCore } from '../database/core.ts';

/** Of one user. Beyond it the oldest goes of the server that has brought the most. */
const MAX = 2000;

export const awayRoomOps = (core: StoreCore) => ({
  awayRoomsOf: (userId: string) => core._texts`SELECT roomId FROM away_rooms WHERE userId = ${userId}`,

  enterAwayRoom(userId: string, roomId: string): void {
    core._tx(() => {
      if (core._run`INSERT OR IGNORE INTO away_rooms (userId, roomId) VALUES (${userId}, ${roomId})` === 0)
        return;
      const excess = core._number`SELECT count(*) FROM away_rooms WHERE userId = ${userId}` - MAX;
      if (excess <= 0) return;
      core._run`DELETE FROM away_rooms WHERE rowid IN (
        SELECT rowid FROM (SELECT rowid, row_number() OVER (
            PARTITION BY substr(roomId, instr(roomId, ':')) ORDER BY rowid DESC) AS place
          FROM away_rooms WHERE userId = ${userId})
        ORDER BY place DESC, rowid LIMIT ${excess} + 0)`;
    });
  },

  leaveAwayRoom: (userId: string, roomId: string): number =>
    core._run`DELETE FROM away_rooms WHERE userId = ${userId} AND roomId = ${roomId}`,
});
