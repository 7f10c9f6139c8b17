/** Imports the single JSON file in which an older release kept everything. */
import { chmodSync, readFileSync, renameSync, statSync } from 'node:fs';
import type { SQLInputValue } from '@tarvesk/platform';
import { type Fields, fieldsOf, isFields, listOf as list, parseJson } from '@tarvesk/wire';
import { tokHash } from '../accounts/token-hash.ts';
import { insertOutboxItem, type OutboxItem } from '../federation/outbox.ts';
import { member } from '../messages/envelope-fields.ts';
import { type StoreCore, toJson } from './core.ts';
import { indexPostIds, numberPosts } from './migrations.ts';
import { raw } from './sql.ts';

/** Inserts a row. False when there is one with this key already. */
type AddRow = (table: string, row: Record<string, SQLInputValue>) => boolean;

/**
 * Each entry names a list in the old file, the `kind` its records get in `queues`, and the
 * function that makes their `dedup` value. For `keyReqs`, a record with roomId `r1` and from `u2`
 * gives `r1|u2`. Receipts and deletions have null there, and SQLite treats nulls in a unique index
 * as different from each other.
 */
const QUEUE_MAPS: [field: string, kind: string, dedup: (record: Fields) => string | null][] = [
  ['receipts', 'receipt', () => null],
  ['deletions', 'deletion', () => null],
  ['invites', 'invite', (record) => text(record.id)],
  ['keyReqs', 'keyReq', (record) => `${record.roomId}|${record.from}`],
];

/**
 * Runs on a finished `StoreCore`, since it needs the tables and the counter. When the path is
 * empty, is the database itself or isn't a regular file, nothing happens. An unreadable file
 * leaves no mark in `meta`, so the next start tries again.
 */
export function importJsonFile(core: StoreCore): void {
  const { path } = core;
  if (!path || path === core.dbPath || !statSync(path, { throwIfNoEntry: false })?.isFile()) return;
  if (core._meta('migrated_from_json')) return;

  const state = parseJson(readFileSync(path, 'utf8'));
  if (!isFields(state)) {
    core.log(`[store] ${path} не читается как JSON — перенос отложен до следующего запуска`);
    return;
  }
  // Must be asked before the import: afterwards the rows from the file would themselves count as
  // earlier data.
  const hadData = core._has`SELECT 1 FROM accounts UNION ALL SELECT 1 FROM history LIMIT 1`;
  const renumbered = core._tx(() => importState(core, state));
  if (hadData) {
    core.log(
      `[store] база ${core.dbPath} уже в работе: добавлено только недостающее, новых номеров: ${renumbered}`,
    );
  }

  // The file is touched only after the transaction has committed. If it were renamed first and the
  // import then failed, the next start wouldn't find it under `path`.
  try {
    // The old file stays, but only its owner may read it: it has the token of every login in plain text.
    chmodSync(path, 0o600);
    renameSync(path, `${path}.migrated`);
  } catch {
    // If the file can't be renamed, `migrated_from_json` still keeps it from being imported again.
  }
  core.log(`[store] мигрировано из ${path} → ${core.dbPath} (старый файл сохранён как ${path}.migrated)`);
}

/**
 * Adds only what the database lacks. The file may be older than the database, if an earlier start couldn't read it.
 * Gives how many messages and posts needed a new number.
 */
function importState(core: StoreCore, state: Fields): number {
  const now = core.now();
  // Table and column names go into the text as they are, so they must come from literals in the
  // code and never from the file. Only the values are bound.
  const add: AddRow = (table, row) => {
    const columns = Object.keys(row);
    const sql = `INSERT OR IGNORE INTO ${table} (${columns.join()}) VALUES (${columns.map(() => '?').join()})`;
    return Number(core._p(sql).run(...Object.values(row)).changes) > 0;
  };

  const has = (table: 'accounts' | 'tombstones', userId: string): boolean =>
    core._has`SELECT 1 FROM ${raw(table)} WHERE userId = ${userId}`;
  // Users with a row in `tombstones` are left out, so that the old file can't bring back their
  // data.
  const usersIn = (field: string) => entries(state[field]).filter(([userId]) => !has('tombstones', userId));

  // Logins come before accounts. Otherwise a login from the file could open an account that somebody made later under
  // the same name.
  for (const [token, login] of entries(state.tokens)) {
    const userId = text(fieldsOf(login).userId);
    // An account found here was in the database before the import, since those from the file are
    // added further down. Its user gets no login from the file.
    if (!userId || has('accounts', userId) || has('tombstones', userId)) continue;
    const stored = token.startsWith('h:') ? token : tokHash(token);
    add('tokens', { token: stored, userId, createdAt: integer(fieldsOf(login).createdAt) });
  }
  for (const [userId, user] of usersIn('users')) {
    const { publicBundle, keyBackup, seedBackup, updatedAt } = fieldsOf(user);
    add('users', {
      userId,
      publicBundle: toJson(publicBundle),
      keyBackup: toJson(keyBackup),
      seedBackup: toJson(seedBackup),
      updatedAt: integer(updatedAt),
    });
  }
  for (const [userId, devices] of usersIn('devices')) {
    for (const [deviceId, device] of entries(devices)) {
      const { bundle, name, addedAt, updatedAt, revoked } = fieldsOf(device);
      add('devices', {
        userId,
        deviceId,
        bundle: toJson(bundle),
        name: text(name) ?? '',
        addedAt: integer(addedAt),
        updatedAt: integer(updatedAt),
        revoked: revoked ? 1 : 0,
      });
    }
  }
  for (const [userId, account] of usersIn('accounts')) {
    const { isAdmin, createdAt, updatedAt } = fieldsOf(account);
    // The whole record stays in `data`. The columns beside it hold copies of single fields, with
    // the flag as 1 or 0, since SQLite has no booleans.
    add('accounts', {
      userId,
      data: toJson(account),
      isAdmin: isAdmin ? 1 : 0,
      createdAt: integer(createdAt),
      updatedAt: integer(updatedAt),
    });
  }
  for (const [userId, wallet] of usersIn('wallets')) {
    const { balance, tx } = fieldsOf(wallet);
    add('wallets', { userId, balance: integer(balance) ?? 0, tx: toJson(tx ?? []) });
  }
  for (const [userId, profile] of usersIn('profiles')) add('profiles', { userId, data: toJson(profile) });
  for (const [userId, ts] of usersIn('lastSeen')) add('last_seen', { userId, ts: integer(ts) });

  for (const [id, room] of entries(state.rooms)) {
    // A room that the database already has is skipped together with its members. The list in the
    // file may be older, and would add people who have left since.
    if (!add('rooms', { id, data: toJson(room), updatedAt: now })) continue;
    const { members, subscribers } = fieldsOf(room);
    for (const userId of [...list(members), ...list(subscribers)].map(text)) {
      if (userId) add('room_members', { userId, roomId: id });
    }
  }
  for (const [roomId, users] of entries(state.channelKeys)) {
    for (const [userId, epochs] of entries(users)) {
      for (const [epoch, wrapped] of entries(epochs)) {
        add('channel_keys', { roomId, userId, epoch, wrapped: text(wrapped) });
      }
    }
  }
  for (const [roomId, epochs] of entries(state.channelSecrets)) {
    for (const [epoch, keyHex] of entries(epochs))
      add('channel_secrets', { roomId, epoch, keyHex: text(keyHex) });
  }
  for (const [roomId, posts] of entries(state.channelReactions)) {
    for (const [msgId, record] of entries(posts))
      add('channel_reactions', { roomId, msgId, data: toJson(record) });
  }

  for (const [field, kind, dedup] of QUEUE_MAPS) {
    for (const [userId, records] of usersIn(field)) {
      for (const record of list(records).map(fieldsOf)) {
        // A record whose `at` is missing, unusable or 0 gets the time of the import.
        add('queues', {
          kind,
          userId,
          dedup: dedup(record),
          rec: toJson(record),
          at: integer(record.at) || now,
        });
      }
    }
  }

  const renumbered = importNumbered(core, state, usersIn('history'), add);
  numberPosts(core);
  indexPostIds(core);

  for (const item of list(state.outbox) as OutboxItem[]) insertOutboxItem(core, item);
  // Written in the same transaction as the rows: either both are kept, or the next start imports
  // everything again.
  core._meta('migrated_from_json', String(now));
  return renumbered;
}

/** Messages and posts keep their numbers, unless the database has given these to other rows. */
function importNumbered(
  core: StoreCore,
  state: Fields,
  history: [userId: string, rows: unknown][],
  add: AddRow,
) {
  // `userId` comes after the spread, so the key under which the list stands wins over a field of
  // that name in the row.
  const messages = history.flatMap(([userId, rows]) =>
    list(rows).map((row) => ({ ...fieldsOf(row), userId }) as Fields & { userId: string }),
  );
  const posts = entries(state.channelPosts).flatMap(([roomId, rows]) =>
    list(rows).map((row) => ({ roomId, post: fieldsOf(row) })),
  );
  const numbers = [state.seq, ...messages.map(({ seq }) => seq), ...posts.map(({ post }) => post.seq)];
  // The counter has to pass every number in the file before the first row is placed. Say it stands
  // at 40 and the file has 38, which is taken, and 41. It rises to 41, so the first row moves to
  // 42. Otherwise that row would get 41 and push out the next one. A spread into `Math.max` could
  // exceed the limit on arguments with a long history.
  core.seq = numbers.reduce<number>((top, seq) => Math.max(top, integer(seq) ?? 0), core.seq);

  let renumbered = 0;
  // Tries the row's own number first. If that is taken, `isSame` tells whether the same row is
  // there already, which needs nothing more. Any other row, and one without a usable number, gets
  // the next number of the counter and is counted.
  const place = (own: unknown, insert: (seq: number) => boolean, isSame: (seq: number) => boolean): void => {
    const seq = integer(own);
    if (seq && (insert(seq) || isSame(seq))) return;
    insert(core.nextSeq());
    renumbered++;
  };

  for (const { userId, seq, at, roomId, msgId, toDevice, envelope } of messages) {
    const row = {
      userId,
      at: integer(at),
      roomId: text(roomId),
      msgId: text(msgId),
      toDevice: text(toDevice),
      envelope: toJson(envelope),
    };
    // The comparison uses `IS`, because `msgId` and `toDevice` may be null, and `=` is never true
    // for null in SQL.
    place(
      seq,
      (free) => add('history', { seq: free, ...row }),
      (taken) =>
        core._has`SELECT 1 FROM history WHERE seq = ${taken} AND userId = ${userId}
          AND msgId IS ${row.msgId} AND toDevice IS ${row.toDevice}`,
    );
  }
  for (const { roomId, post } of posts) {
    // A post has its number in the column and in its JSON. `seq` follows the spread, so a
    // renumbered post carries the new one in both.
    place(
      post.seq,
      (seq) => add('channel_posts', { seq, roomId, at: integer(post.at), data: toJson({ ...post, seq }) }),
      (taken) =>
        core._has`SELECT 1 FROM channel_posts WHERE seq = ${taken} AND roomId = ${roomId}
          AND (${raw(member('data', 'msgId'))}) IS ${text(post.msgId)}`,
    );
  }
  // The `seq` of the file may lie above all its rows, so after a restart the rows alone wouldn't
  // show how far the counter had come.
  core.keepSeq();
  return renumbered;
}

const entries = (value: unknown): [string, unknown][] => Object.entries(fieldsOf(value));
/**
 * Objects become JSON and undefined becomes null. Null counts as an object for `typeof`, and
 * `toJson` gives it back as null, not as the text "null".
 */
const text = (value: unknown): string | null =>
  typeof value === 'object' ? toJson(value) : value === undefined ? null : String(value);
/**
 * Rounds down: 7.9 gives 7. Numbers in strings, such as "7", give null, as do NaN and values
 * beyond the safe range.
 */
const integer = (value: unknown): number | null => {
  const whole = typeof value === 'number' ? Math.floor(value) : Number.NaN;
  return Number.isSafeInteger(whole) ? whole : null;
};
