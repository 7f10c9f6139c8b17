/** Numbers on after the restore of a backup, above all that devices have seen since it was made. */
import type { RoomRecord } from '../../rooms/index.ts';
import { secOpen } from '../../sections/index.ts';
import { readJson, type StoreCore } from './core.ts';
import { COUNTED } from './lost-numbers.ts';

/**
 * Clients read a missing number of a room as a lost post, so a room leaves out no more than it may have had between the
 * backup and its restore.
 */
const SKIPPED_POSTS = 100_000;

/** More than a room can have had between the backup and its restore. */
const SKIPPED_EPOCHS = 100_000;

/**
 * Devices keep the first key that they get for an epoch: with another one under the same number they would open nothing.
 * Whoever writes next makes the key of the next epoch.
 */
function skipEpochs(room: RoomRecord): RoomRecord {
  const after = (epoch = 1): number => epoch + SKIPPED_EPOCHS;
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

/** Devices would otherwise take new messages and events for old ones and never show them. Harmless when repeated. */
export function renumberAfterRestore(core: StoreCore): void {
  core._tx(() => {
    // A server gives out far fewer than a thousand numbers a second, so the time lies above all of them.
    core.seq = Math.max(core.seq, core.now());
    core.keepSeq();
    for (const table of COUNTED) {
      const last = core._number`SELECT seq FROM sqlite_sequence WHERE name = ${table}`;
      core._run`DELETE FROM sqlite_sequence WHERE name = ${table}`;
      core._run`INSERT INTO sqlite_sequence (name, seq) VALUES (${table}, ${Math.max(last, core.now())})`;
    }
    core._run`INSERT INTO meta (k, v)
      SELECT 'rseq:' || roomId, max(rseq) + ${SKIPPED_POSTS} FROM (
        SELECT roomId, rseq FROM channel_posts WHERE roomId IS NOT NULL
        UNION ALL SELECT substr(k, 6), CAST(v AS INTEGER) FROM meta
          WHERE k >= 'rseq:' AND k < 'rseq;' AND k <> 'rseq:v1'
      ) GROUP BY roomId ON CONFLICT (k) DO UPDATE SET v = excluded.v`;

    for (const id of core._texts`SELECT id FROM rooms`) {
      const stored = core._get`SELECT data FROM rooms WHERE id = ${id}`;
      const room = readJson<RoomRecord | null>(stored?.data, null);
      if (room) core._run`UPDATE rooms SET data = ${JSON.stringify(skipEpochs(room))} WHERE id = ${id}`;
    }
  });
}
