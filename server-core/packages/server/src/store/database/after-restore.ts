/**
 * What the database needs after it was restored from a backup. New numbers begin above all that devices have seen since
 * the backup was made. For an hour this homeserver deletes nothing for its age and sends no scheduled message, so that
 * people can put right what has come back.
 */
import { AppError, HOUR_MS } from '@tarvesk/basics';
import { COPY_MARK, openSqlite } from '@tarvesk/platform';
import type { RoomRecord } from '../../rooms/index.ts';
import { secOpen } from '../../sections/index.ts';
import type { Store } from '../index.ts';
import { readJson, type StoreCore } from './core.ts';

/**
 * How many numbers a room skips if its last one is already above the present time in seconds: the clock is behind, or
 * the room has had more than one post a second.
 */
const SKIPPED = 100_000;

/**
 * Gives each room key a number that no device knows. Devices keep the first key that they get for a number, and
 * couldn't open what is written with another one. The next author makes the new key.
 */
function skipEpochs(room: RoomRecord, lowest: number): RoomRecord {
  const after = (epoch = 1): number => (epoch < lowest ? lowest : epoch + SKIPPED);
  return {
    ...room,
    ...(room.keyEpoch && { keyEpoch: after(room.keyEpoch), keyStale: Boolean(room.gk) }),
    ...(room.sections && {
      sections: room.sections.map((section) => ({
        ...section,
        keyEpoch: after(section.keyEpoch),
        keyStale: !secOpen(room, section.id),
      })),
    }),
  };
}

/**
 * Refuses a backup that was never finished. The homeserver would start without accounts, and strangers could register
 * the names of its users.
 */
export function assertWholeCopy(file: string): void {
  const database = openSqlite(file);
  try {
    if (database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'accounts'").get()) return;
  } finally {
    database.close();
  }
  throw new AppError(`${file}: копия не закончена, в ней нет аккаунтов. Возьмите копию постарше`);
}

/** Whether the database is a backup that `prepareRestored` has yet to change. */
export const isCopy = (core: StoreCore): boolean => core._number`PRAGMA application_id` === COPY_MARK;

/** Whether the last restore was less than an hour ago. */
export function isJustRestored(core: Pick<StoreCore, '_meta' | 'now'>): boolean {
  const passedMs = core.now() - Number(core._meta('restored-at') ?? Number.NaN);
  return passedMs >= 0 && passedMs < HOUR_MS;
}

/**
 * Starts the waiting time of each requested account deletion again, and has the user's devices tell of it. The user may
 * have taken the request back since the backup was made, and would lose the account without a word.
 */
function putOffDeletions(store: Store): void {
  const now = store.now();
  for (const userId of store.dueDeletions(Number.MAX_SAFE_INTEGER)) {
    const deletion = store.getAccount(userId)?.deletion;
    if (!deletion) continue;
    const deleteAt = now + deletion.at - deletion.requestedAt;
    store._updateAccount(userId, { deletion: { ...deletion, requestedAt: now, at: deleteAt } });
    store.pushWarning(userId, { event: 'deleting', deleteAt, at: now });
  }
}

/**
 * Prepares a restored database. Without this, devices would take new messages and events for ones that they have seen,
 * and never show them. It may run twice.
 */
export function prepareRestored(core: Store): void {
  // The time in seconds lies above the numbers of all posts and keys that devices have seen, also after several
  // restores. Milliseconds would exceed 2^32, and JavaScript objects keep larger number keys in no order.
  const lowest = Math.ceil(core.now() / 1000);
  core._tx(() => {
    core.database.db.exec('PRAGMA application_id = 0');
    core._meta('restored-at', String(core.now()));
    // A homeserver gives out far fewer than a thousand numbers a second, so the time in milliseconds lies above all of
    // them.
    core.seq = Math.max(core.seq, core.now());
    core.keepSeq();
    putOffDeletions(core);
    // The backup lacks the latest posts, which devices still have. This mark says that no post has expired: otherwise
    // devices would delete them.
    core._run`INSERT OR IGNORE INTO meta (k, v) SELECT 'outlived:' || id, '1' FROM rooms`;
    core._run`INSERT INTO meta (k, v)
      SELECT 'rseq:' || roomId, iif(max(rseq) < ${lowest}, ${lowest}, max(rseq) + ${SKIPPED}) FROM (
        SELECT id AS roomId, 0 AS rseq FROM rooms
        UNION ALL SELECT roomId, rseq FROM channel_posts WHERE roomId IS NOT NULL
        UNION ALL SELECT substr(k, 6), CAST(v AS INTEGER) FROM meta
          WHERE k >= 'rseq:' AND k < 'rseq;' AND k <> 'rseq:v1'
      ) GROUP BY roomId ON CONFLICT (k) DO UPDATE SET v = excluded.v`;

    for (const id of core._texts`SELECT id FROM rooms`) {
      const stored = core._get`SELECT data FROM rooms WHERE id = ${id}`;
      const room = readJson<RoomRecord | null>(stored?.data, null);
      if (!room) continue;
      // The new time makes devices ask for the room again. Otherwise they would still show what the restore has undone.
      const changedAt = core.now();
      const text = JSON.stringify({ ...skipEpochs(room, lowest), changedAt });
      core._run`UPDATE rooms SET data = ${text}, updatedAt = ${changedAt} WHERE id = ${id}`;
    }
  });
}
