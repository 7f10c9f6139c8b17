/**
 * What a store needs once a backup of it was restored. Numbers begin above all that devices have seen since the copy. For an
 * hour this homeserver deletes nothing for its age and sends no scheduled message, so that people can put right what has come back.
 */
import { AppError, HOUR_MS } from '@tarvesk/basics';
import { COPY_MARK, openSqlite } from '@tarvesk/platform';
import type { RoomRecord } from '../../rooms/index.ts';
import { secOpen } from '../../sections/index.ts';
import type { Store } from '../index.ts';
import { readJson, type StoreCore } from './core.ts';

/** Where a clock is behind, or a room has had more than one a second. Elsewhere it would be above the next restore's. */
const SKIPPED = 100_000;

/**
 * Devices keep the first key that they get for an epoch: with another one under the same number they would open nothing.
 * Whoever writes next makes the key of the next epoch.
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

/** The server would start empty on a copy that was never finished, and strangers could take its users' names. */
export function assertWholeCopy(file: string): void {
  const database = openSqlite(file);
  try {
    if (database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'accounts'").get()) return;
  } finally {
    database.close();
  }
  throw new AppError(`${file}: копия не закончена, в ней нет аккаунтов. Возьмите копию постарше`);
}

/** Whether it is still to be prepared. */
export const isCopy = (core: StoreCore): boolean => core._number`PRAGMA application_id` === COPY_MARK;

/** Whether people still look through what a restore has undone. */
export function isJustRestored(core: Pick<StoreCore, '_meta' | 'now'>): boolean {
  const passedMs = core.now() - Number(core._meta('restored-at') ?? Number.NaN);
  return passedMs >= 0 && passedMs < HOUR_MS;
}

/**
 * Users may have taken back the deletion of their accounts since the copy. So each request waits its whole time again, and the
 * user's devices tell of it: else the account would be gone a week later without a word.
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

/** Devices would otherwise take new messages and events for old ones and never show them. Harmless when repeated. */
export function prepareRestored(core: Store): void {
  // Above all posts and keys that devices have seen, also after an earlier restore of whichever copy. In milliseconds epochs would
  // exceed 2^32, above which objects keep no order of their keys.
  const lowest = Math.ceil(core.now() / 1000);
  core._tx(() => {
    core.database.db.exec('PRAGMA application_id = 0');
    core._meta('restored-at', String(core.now()));
    // A server gives out far fewer than a thousand numbers a second, so the time lies above all of them.
    core.seq = Math.max(core.seq, core.now());
    core.keepSeq();
    putOffDeletions(core);
    // Devices would take the gap for posts that have outlived their time, and delete what they alone still have.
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
      // Devices look at it anew, and their hosts keep the later of two views: else they would go on showing what is undone.
      const changedAt = core.now();
      const text = JSON.stringify({ ...skipEpochs(room, lowest), changedAt });
      core._run`UPDATE rooms SET data = ${text}, updatedAt = ${changedAt} WHERE id = ${id}`;
    }
  });
}
