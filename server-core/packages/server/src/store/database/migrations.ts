/** One-time changes of rows that older releases wrote. */

import { DAY_MS } from '@tarvesk/basics';
import { EDIT_WINDOW_MS } from '@tarvesk/wire';
import { tokHash } from '../accounts/token-hash.ts';
import { insertOutboxItem, type OutboxItem } from '../federation/outbox.ts';
import { coldChunkOps } from '../media/cold-chunks.ts';
import { type ColdPack, coldPackOps, type PackPlace } from '../media/cold-packs.ts';
import { member } from '../messages/envelope-fields.ts';
import { readJson, readList, type StoreCore } from './core.ts';
import type { MetaKey } from './meta-keys.ts';
import { beginOpening, endOpening } from './opened-by.ts';
import { POST_HEAD } from './record-fields.ts';
import { raw } from './sql.ts';

interface Migration {
  /** Set in `meta` when the change was made. */
  readonly key: MetaKey;
  readonly change: (core: StoreCore) => void;
}

/**
 * The changes in their order. A new one goes to the end, under `migration:` and a name of its own. An update may be
 * taken back and come again: so older releases must still start after each change, and each may be made twice.
 */
const MIGRATIONS: readonly Migration[] = [
  { key: 'rseq:v1', change: numberPosts },
  { key: 'migration:outbox-rows', change: storeOutboxAsRows },
  { key: 'migration:post-ids', change: indexPostIds },
  { key: 'migration:cold-rows', change: storeColdListsAsRows },
  { key: 'migration:edit-rooms', change: nameRoomsOfEdits },
  { key: 'migration:wake-rows', change: storeEndpointsAsRows },
  { key: 'migration:left-rooms', change: forgetLeftRooms },
  { key: 'migration:signs-of-life', change: keepSignsOfLife },
  { key: 'migration:trials', change: endTrials },
];

interface MigrateOptions {
  readonly migrations?: readonly Migration[];
  /** The version of the homeserver that opens the database. Tools give none. */
  readonly version?: string;
}

/**
 * Makes each change that is not marked as made, and marks it in the same transaction. If an older release has written
 * to the database since, all changes are made again.
 */
export function migrate(core: StoreCore, { migrations = MIGRATIONS, version }: MigrateOptions = {}): void {
  // A developer who goes back to an older checkout has the same version number. The number of known changes tells the
  // two apart.
  const program = version && `${version}.${migrations.length}`;
  const again = program !== undefined && beginOpening(core, program);
  completeLogins(core);
  for (const { key, change } of migrations) {
    if (!again && core._meta(key)) continue;
    core._tx(() => {
      change(core);
      core._meta(key, String(core.now()));
    });
  }
  if (program !== undefined) endOpening(core, program);
}

/**
 * Replaces login tokens in plain text by their hashes. It runs at every start, since an older release may have run in
 * between.
 */
function completeLogins(core: StoreCore): void {
  core._tx(() => {
    // Hashes begin with "h:". The two ranges find all other tokens without reading every row.
    const plain = core._all`SELECT token FROM tokens WHERE token < 'h:' OR token >= 'h;'`;
    for (const { token } of plain) {
      if (typeof token !== 'string') continue;
      core._run`UPDATE OR IGNORE tokens SET token = ${tokHash(token)} WHERE token = ${token}`;
      core._run`DELETE FROM tokens WHERE token = ${token}`;
    }
  });
}

/** Gives numbers to posts that have none, in the order in which they came, after the last number of their room. */
export function numberPosts(core: StoreCore): void {
  core._once('CREATE TEMP TABLE unnumbered (seq INTEGER PRIMARY KEY, roomId TEXT, rseq INTEGER)').run();
  core
    ._once(`
      INSERT INTO unnumbered
      SELECT seq, roomId, row_number() OVER (PARTITION BY roomId ORDER BY seq) + max(
        coalesce((SELECT max(rseq) FROM channel_posts AS numbered WHERE numbered.roomId = posts.roomId), 0),
        coalesce((SELECT CAST(v AS INTEGER) FROM meta WHERE k = 'rseq:' || posts.roomId), 0))
      FROM channel_posts AS posts WHERE rseq IS NULL AND roomId IS NOT NULL`)
    .run();
  core
    ._once(`
      UPDATE channel_posts SET
        rseq = unnumbered.rseq,
        data = json_set(
          CASE WHEN json_valid(data) AND data LIKE '{%' THEN data ELSE '{}' END, '$.rseq', unnumbered.rseq)
      FROM unnumbered WHERE unnumbered.seq = channel_posts.seq`)
    .run();
  core
    ._once(`
      INSERT INTO meta (k, v) SELECT 'rseq:' || roomId, max(rseq) FROM unnumbered WHERE true GROUP BY roomId
      ON CONFLICT (k) DO UPDATE SET v = excluded.v`)
    .run();
  core._once('DROP TABLE unnumbered').run();
}

function storeOutboxAsRows(core: StoreCore): void {
  for (const item of readList<OutboxItem>(core._meta('outbox'))) insertOutboxItem(core, item);
  core._run`DELETE FROM meta WHERE k = 'outbox'`;
}

/**
 * The old lists of the cold tier stay. If an older release came back and found none, it would have the administrator's
 * drives delete what they hold.
 */
function storeColdListsAsRows(core: StoreCore): void {
  const { listChunks } = coldChunkOps(core);
  const { putPack } = coldPackOps(core);
  listChunks('delete', readList(core._meta('cold:delq')));
  listChunks('trying', readList(core._meta('cold:trying')));
  for (const { id, since } of readList<{ id: string; since: number }>(core._meta('cold:held')))
    listChunks('held', [id], since);
  for (const { k, v } of core._all`SELECT k, v FROM meta WHERE k > 'cold:pins:' AND k < 'cold:pins;'`)
    listChunks(`pins:${String(k).slice('cold:pins:'.length)}`, readList(v));
  for (const id of readList<string>(core._meta('cold:packs'))) {
    const pack = readJson<(ColdPack & { live: Record<string, PackPlace> }) | null>(
      core._meta(`cold:pack:${id}`),
      null,
    );
    if (pack) putPack({ ...pack, id }, new Map(Object.entries(pack.live)));
  }
}

/** The old list of push addresses stays. If an older release came back and found none, it could wake no phone. */
function storeEndpointsAsRows(core: StoreCore): void {
  const older = Object.entries(readJson<Record<string, unknown>>(core._meta('push:endpoints'), {}));
  const byUser = Map.groupBy(older, ([key]) => key.slice(0, key.indexOf('\0')));
  for (const [userId, endpoints] of byUser) {
    const devices = endpoints.map(([key, endpoint]) => [key.slice(userId.length + 1), endpoint]);
    core._run`INSERT OR IGNORE INTO meta (k, v) VALUES (${`wake:${userId}`}, ${JSON.stringify(devices)})`;
  }
}

/**
 * Forgets who had left rooms of other homeservers. An older release may have let a user enter one again without noting
 * it.
 */
function forgetLeftRooms(core: StoreCore): void {
  core._run`UPDATE away_rooms SET leftAt = NULL`;
}

/**
 * Older releases kept the last sign of life of a digital legacy's owner in a column of its own. It is taken over:
 * otherwise the trustees would be asked too early.
 */
function keepSignsOfLife(core: StoreCore): void {
  if (!core._has`SELECT 1 FROM pragma_table_info('last_seen') WHERE name = 'aliveAt'`) return;
  core._run`UPDATE accounts SET data = json_set(data, '$.legacy.proc.restartAt',
      max(aliveAt, coalesce(data ->> '$.legacy.proc.restartAt', 0)))
    FROM last_seen WHERE last_seen.userId = accounts.userId AND aliveAt > 0
      AND (${raw(member('data', 'legacy.proc.stage'))}) IS NOT NULL`;
}

/**
 * In older releases some changes by new devices took effect late. Here they do: a user whom an administrator removed is
 * signed out, an administrator's shorter period holds, and a new recovery phrase opens the account after a day.
 */
function endTrials(core: StoreCore): void {
  core._run`DELETE FROM tokens WHERE userId IN (
    SELECT userId FROM accounts WHERE (${raw(member('data', 'deletion.byAdmin'))}) IS NOT NULL)`;
  core._run`UPDATE accounts SET data = json_set(data, '$.seedCred.opensAt', data ->> '$.seedCred.at' + ${DAY_MS})
    WHERE (${raw(member('data', 'seedCred.at'))}) - (${raw(member('data', 'seedCred.since'))}) < ${DAY_MS}`;
  core._run`UPDATE meta SET v = coalesce(v -> '$[0]', '') WHERE k > 'phrase:' AND k < 'phrase;' AND v LIKE '[%'`;
  core._run`UPDATE meta SET v = json_set(v, '$.historyRetention', shorter.retention)
    FROM (SELECT v ->> '$.retention' AS retention FROM meta WHERE k = 'admin:shorter' AND v > '') AS shorter
    WHERE k = 'admin:cfg' AND json_valid(v)`;
  core._run`DELETE FROM meta WHERE k = 'admin:shorter' OR (k > 'thrown:' AND k < 'thrown;')`;
}

/** Older releases noted when an edit was written, but not when it arrived. The latest possible time is taken. */
function nameRoomsOfEdits(core: StoreCore): void {
  core._run`UPDATE post_edits SET changedAt = at + ${EDIT_WINDOW_MS},
    roomId = (SELECT roomId FROM channel_posts WHERE channel_posts.seq = post_edits.seq) WHERE roomId IS NULL`;
}

/** Enters posts of imported files into the index of message ids. Of several posts with one id the newest is entered. */
export function indexPostIds(core: StoreCore): void {
  core
    ._once(
      'DELETE FROM channel_post_ids WHERE NOT EXISTS (SELECT 1 FROM channel_posts AS p WHERE p.seq = channel_post_ids.seq)',
    )
    .run();
  core
    ._once(`
      INSERT OR IGNORE INTO channel_post_ids (roomId, msgId, seq)
      SELECT roomId, msgId, max(seq) FROM (SELECT roomId, seq, (${POST_HEAD}) ->> 0 AS msgId FROM channel_posts)
      WHERE msgId IS NOT NULL GROUP BY roomId, msgId`)
    .run();
}
