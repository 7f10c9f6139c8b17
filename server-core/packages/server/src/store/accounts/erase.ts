/** Removal of everything the server keeps for one user or one room. */
import type { StoreCore } from '../database/core.ts';
import { metaKeysOfUser } from '../database/meta-keys.ts';
import { removeOutboxOf } from '../federation/outbox.ts';

/** Every table with rows of one user that end with the account. */
const USER_TABLES = [
  'users',
  'devices',
  'accounts',
  'tokens',
  'history',
  'self_settings',
  'room_members',
  'wallets',
  'profiles',
  'queues',
  'cursors',
  'channel_keys',
  'last_seen',
  'privacy',
  'peers',
  'purged',
  'purge_marks',
  'dm_retention',
  'drive_mirror',
  'drive_pin',
  'scheduled',
  'legacy_duties',
  'archive',
] as const;

type UserTable = (typeof USER_TABLES)[number];
type WipeCounts = Partial<Record<UserTable, number>>;

export const eraseOps = (core: StoreCore) => {
  /** All or nothing: a half-erased account would count as done and keep the rest for ever. */
  const wipeTables = (userId: string, tables: readonly UserTable[]): WipeCounts =>
    core._tx(() => {
      const counts: WipeCounts = {};
      for (const table of tables) {
        if (!USER_TABLES.includes(table)) throw new TypeError(`not a table of user rows: ${table}`);
        counts[table] = Number(core._p(`DELETE FROM ${table} WHERE userId = ?`).run(userId).changes);
      }
      core.keepSeq();
      return counts;
    });

  return {
    wipeTables,

    /** Tombstone, sign-in objects, posts in rooms and other users' copies stay. */
    wipeUser(userId: string): WipeCounts {
      if (!userId) return {};
      return core._tx(() => {
        const wiped = wipeTables(userId, USER_TABLES);
        core._p('DELETE FROM peers WHERE peer = ?').run(userId);
        for (const key of metaKeysOfUser(userId)) core._p('DELETE FROM meta WHERE k = ?').run(key);
        removeOutboxOf(core, userId);
        return wiped;
      });
    },

    /** The journal stays, and so do the copies in users' histories. */
    deleteRoom(roomId: string): void {
      core._tx(() => {
        core._p('DELETE FROM rooms WHERE id = ?').run(roomId);
        core._p('DELETE FROM room_members WHERE roomId = ?').run(roomId);
        core._p('DELETE FROM comments WHERE roomId = ?').run(roomId);
        core._p('DELETE FROM channel_keys WHERE roomId = ?').run(roomId);
        // Keys of closed sections stand under "room/section"; "0" is the character after "/".
        core._p('DELETE FROM channel_keys WHERE roomId >= ? AND roomId < ?').run(`${roomId}/`, `${roomId}0`);
        core._p('DELETE FROM channel_secrets WHERE roomId = ?').run(roomId);
      });
    },
  };
};
