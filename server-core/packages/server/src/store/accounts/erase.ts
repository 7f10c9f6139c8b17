/** Erases all that is stored for a user or a room. */
import { readList, type StoreCore } from '../database/core.ts';
import { type MetaKey, metaKeysOfUser } from '../database/meta-keys.ts';
import { raw } from '../database/sql.ts';
import { sweep } from '../database/sweep.ts';
import { removeOutboxOf } from '../federation/outbox.ts';

/** All tables with rows of users. `true` marks those in which one user may have very many rows. */
const USER_TABLES = {
  users: false,
  devices: false,
  accounts: false,
  tokens: false,
  history: true,
  self_settings: false,
  room_members: false,
  away_rooms: false,
  wallets: false,
  profiles: false,
  queues: true,
  cursors: false,
  channel_keys: true,
  last_seen: false,
  privacy: false,
  peers: true,
  purged: true,
  purge_marks: true,
  dm_retention: true,
  drive_mirror: false,
  drive_pin: false,
  scheduled: false,
  legacy_duties: false,
  archive: true,
} as const;

type UserTable = keyof typeof USER_TABLES;
const ALL = Object.keys(USER_TABLES) as UserTable[];

/**
 * The tables that are erased when an account becomes a memorial: nobody signs in to it or writes to it any more. Its
 * profile stays, and its time-locked messages are still sent at their time.
 */
const MEMORIAL: readonly UserTable[] = [
  'tokens',
  'devices',
  'history',
  'queues',
  'cursors',
  'drive_mirror',
  'self_settings',
];

/** The tables with rows of rooms. A room may have very many. */
const ROOM_TABLES = [
  'comments',
  'channel_keys',
  'channel_posts',
  'channel_post_ids',
  'channel_reactions',
  'post_edits',
] as const;
const ROOM_ROWS_AT_ONCE = 500;
const isRoom = (id: string): boolean => id.startsWith('!');

/** Tables without an index by user: they are read from beginning to end. */
const UNSORTED: readonly UserTable[] = ['queues', 'channel_keys'];

const ROWS_A_STEP = 50;
const REST = 'erase:';
/** The key of a list of tables: those that `eraseRest` has yet to erase for a user or room. */
const restOf = (id: string): MetaKey => `${REST}${id}`;

export const eraseOps = (core: StoreCore) => {
  function* eraseRows(
    table: UserTable | (typeof ROOM_TABLES)[number],
    column: string,
    id: string,
  ): Generator<number> {
    for (let n = ROWS_A_STEP; n === ROWS_A_STEP; ) {
      n = core._tx(() => {
        core.keepSeq();
        return core._run`DELETE FROM ${raw(table)} WHERE rowid IN (
          SELECT rowid FROM ${raw(table)} WHERE ${raw(column)} = ${id} LIMIT ${ROWS_A_STEP} + 0)`;
      });
      yield n;
    }
  }

  return {
    /**
     * Ends an account at once. Only tables with very many rows are left to `eraseRest`, also after a crash. The
     * tombstone must be written in the same transaction: otherwise somebody else could register the name.
     */
    endAccount(userId: string, { memorial = false }: { memorial?: boolean } = {}): void {
      const tables = memorial ? MEMORIAL : ALL;
      core._tx(() => {
        for (const table of tables) {
          if (!USER_TABLES[table]) core._run`DELETE FROM ${raw(table)} WHERE userId = ${userId}`;
        }
        if (memorial) {
          core._run`DELETE FROM scheduled WHERE userId = ${userId} AND substr(id, 1, 3) <> 'tl_'`;
        } else {
          for (const key of metaKeysOfUser(userId)) core._run`DELETE FROM meta WHERE k = ${key}`;
          removeOutboxOf(core, userId);
        }
        core._meta(restOf(userId), JSON.stringify(tables.filter((table) => USER_TABLES[table])));
      });
    },

    /** Ended accounts and deleted rooms that still have rows. */
    halfErased: (): string[] =>
      core._all`SELECT k FROM meta WHERE k >= ${REST} AND k < ${`${REST.slice(0, -1)};`}`.map((row) =>
        String(row.k).slice(REST.length),
      ),

    /**
     * Erases in steps what `endAccount` and `deleteRoom` have left, and gives the number of rows after each. Posts in
     * rooms, messages that others have received and websites that the user has registered stay.
     */
    *eraseRest(id: string): Generator<number> {
      if (isRoom(id)) for (const table of ROOM_TABLES) yield* eraseRows(table, 'roomId', id);
      const tables = readList<UserTable>(core._meta(restOf(id)));
      for (const table of tables) {
        if (UNSORTED.includes(table)) yield* sweep(core, table, 'userId = ?', id);
        else if (USER_TABLES[table]) yield* eraseRows(table, 'userId', id);
      }
      if (tables.includes('peers')) yield* eraseRows('peers', 'peer', id);
      core._run`DELETE FROM meta WHERE k = ${restOf(id)}`;
    },

    /**
     * Deletes a room. Messages in the histories of its members stay. Of a large room most rows are left to `eraseRest`.
     */
    deleteRoom(roomId: string): void {
      core._tx(() => {
        core.keepSeq();
        core._run`DELETE FROM rooms WHERE id = ${roomId}`;
        core._run`DELETE FROM room_members WHERE roomId = ${roomId}`;
        const isLarge = (table: string) =>
          core._has`SELECT 1 FROM ${raw(table)} WHERE roomId = ${roomId} LIMIT 1 OFFSET ${ROOM_ROWS_AT_ONCE}`;
        if (isRoom(roomId) && ROOM_TABLES.some(isLarge)) core._meta(restOf(roomId), '[]');
        else for (const table of ROOM_TABLES) core._run`DELETE FROM ${raw(table)} WHERE roomId = ${roomId}`;
        // Keys of closed sections are stored under "room/section". "0" comes right after "/", so this finds them all.
        core._run`DELETE FROM channel_keys WHERE roomId >= ${`${roomId}/`} AND roomId < ${`${roomId}0`}`;
        core._run`DELETE FROM channel_secrets WHERE roomId = ${roomId}`;
      });
    },
  };
};
