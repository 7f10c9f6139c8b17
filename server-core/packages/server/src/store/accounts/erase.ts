/** Removal of everything the server keeps for one user or one room. */
import { readList, type StoreCore } from '../database/core.ts';
import { type MetaKey, metaKeysOfUser } from '../database/meta-keys.ts';
import { raw } from '../database/sql.ts';
import { sweep } from '../database/sweep.ts';
import { removeOutboxOf } from '../federation/outbox.ts';

/** Every table with rows of one user that end with the account. In those marked `true` one user may have very many. */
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
 * Nobody signs in to a memorial account or writes to it; what others see of it stays. So do its time-locked messages, which
 * go out at their hour.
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

/** A room may have very many of these. */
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

/** No index leads from a user to these rows. */
const UNSORTED: readonly UserTable[] = ['queues', 'channel_keys'];

const ROWS_A_STEP = 50;
const REST = 'erase:';
/** Names the tables of a user that are left to `eraseRest`; none for a room. */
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
     * Takes the account away at one stroke, but for the rows of which there may be very many: they are left to
     * `eraseRest`, also after a crash. Call it in one transaction with the tombstone, or the name becomes free.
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

    /** Ended accounts and deleted rooms of which rows are left. */
    halfErased: (): string[] =>
      core._all`SELECT k FROM meta WHERE k >= ${REST} AND k < ${`${REST.slice(0, -1)};`}`.map((row) =>
        String(row.k).slice(REST.length),
      ),

    /** Gives the number of rows that each step deleted. Websites that the user registered, posts in rooms and others' copies stay. */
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

    /** The copies in users' histories stay. Of a large room rows are left to `eraseRest`. */
    deleteRoom(roomId: string): void {
      core._tx(() => {
        core.keepSeq();
        core._run`DELETE FROM rooms WHERE id = ${roomId}`;
        core._run`DELETE FROM room_members WHERE roomId = ${roomId}`;
        const isLarge = (table: string) =>
          core._has`SELECT 1 FROM ${raw(table)} WHERE roomId = ${roomId} LIMIT 1 OFFSET ${ROOM_ROWS_AT_ONCE}`;
        if (isRoom(roomId) && ROOM_TABLES.some(isLarge)) core._meta(restOf(roomId), '[]');
        else for (const table of ROOM_TABLES) core._run`DELETE FROM ${raw(table)} WHERE roomId = ${roomId}`;
        // Keys of closed sections stand under "room/section"; "0" is the character after "/".
        core._run`DELETE FROM channel_keys WHERE roomId >= ${`${roomId}/`} AND roomId < ${`${roomId}0`}`;
        core._run`DELETE FROM channel_secrets WHERE roomId = ${roomId}`;
      });
    },
  };
};
